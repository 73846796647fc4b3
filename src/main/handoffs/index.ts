export { createHandoffs } from './subsystem.ts'
