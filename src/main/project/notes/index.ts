export { MEMORY_FOLDER, notesForAgents } from './notes.ts'
export { createProjectNotes } from './subsystem.ts'
