export { createUpdates } from './subsystem.ts'
