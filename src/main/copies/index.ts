export { type Copies, createCopies } from './subsystem.ts'
