export { createThreads, type ExecutorChats, type Threads } from './subsystem.ts'
