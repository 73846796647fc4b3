export { createBridgeThread } from './bridge/thread.ts'
export { createRouter } from './subsystem.ts'
