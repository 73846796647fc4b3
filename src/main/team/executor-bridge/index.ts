export { createExecutorBridge } from './subsystem.ts'
