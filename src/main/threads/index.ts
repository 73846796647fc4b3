export { createThreads, type Threads } from './subsystem.ts'
