export { notesForAgents } from './notes.ts'
export { createProjectNotes } from './subsystem.ts'
