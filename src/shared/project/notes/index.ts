export { aboutNotes, type MemoryList, type MemoryNote, noteName, sameNote, wikiLinks } from './notes.ts'
