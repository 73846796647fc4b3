export { type Continuation, createContinuation } from './subsystem.ts'
