export { createHandoffs, type Handoffs } from './subsystem.ts'
