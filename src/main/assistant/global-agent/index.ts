export { createGlobalAgent } from './subsystem.ts'
