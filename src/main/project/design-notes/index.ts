export { createDesignNotes } from './subsystem.ts'
