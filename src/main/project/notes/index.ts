export { MEMORY_FOLDER } from './notes.ts'
export { createProjectNotes } from './subsystem.ts'
