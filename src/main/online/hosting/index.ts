export { createHosting } from './subsystem.ts'
