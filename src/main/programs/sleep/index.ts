export { createSleep, type Sleep } from './subsystem.ts'
