export { DesktopExecutionBridge, NOTHING } from './bridge.ts'
