export { createExecutorClient } from './subsystem.ts'
