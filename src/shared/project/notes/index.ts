export {
  aboutNotes,
  GUIDE_NAME,
  hasOwnNotes,
  MEMORY_FOLDER,
  type MemoryList,
  type MemoryNote,
  noteName,
  sameNote,
  wikiLinks,
} from './notes.ts'
