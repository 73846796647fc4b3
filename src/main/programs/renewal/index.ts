export { createRenewal } from './subsystem.ts'
