export { createControl } from './subsystem.ts'
