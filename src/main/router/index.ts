export { createRouter } from './subsystem.ts'
