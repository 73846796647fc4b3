export { aboutNotes, MEMORY_FOLDER, type MemoryList, type MemoryNote, noteName, sameNote, wikiLinks } from './notes.ts'
