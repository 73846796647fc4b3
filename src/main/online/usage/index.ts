export { createUsage } from './subsystem.ts'
