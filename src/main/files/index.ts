export { createFiles } from './subsystem.ts'
