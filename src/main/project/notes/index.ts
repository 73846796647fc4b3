export { createProjectNotes } from './subsystem.ts'
