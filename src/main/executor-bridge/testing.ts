export { DesktopExecutionBridge } from './bridge.ts'
