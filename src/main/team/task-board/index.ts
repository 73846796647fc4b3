export { createTaskBoard } from './subsystem.ts'
