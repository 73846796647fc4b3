/** The folder of a project's notes. */
export const MEMORY_FOLDER = '.yeltomemory'
/** The note about notes with which the application begins the folder. */
export const GUIDE_NAME = 'Память'

export interface MemoryNote {
  /** The file's name without its ending. */
  name: string
  links: string[]
  updatedAt: number
}

export interface MemoryList {
  /** Whether the project has a memory folder. */
  exists: boolean
  /** The newest first. */
  notes: MemoryNote[]
}

/** The distinct targets of the wiki links, in the order of the text. */
export function wikiLinks(text: string): string[] {
  const targets = new Set<string>()
  // An unclosed link is matched too: a pattern that had to go back would take minutes on a line of brackets.
  for (const [, target, closed] of text.matchAll(/\[\[([^\]\n]+)(\]\])?/g)) if (closed) targets.add(target!.trim())
  targets.delete('')
  return [...targets]
}

/** The name as the note's file has it: Windows drops dots and spaces at the end, so all systems do. */
export function noteName(typed: string): string {
  const name = typed.replace(/\.md$/i, '').trim()
  let end = name.length
  while (name[end - 1] === '.' || name[end - 1] === ' ') end--
  return name.slice(0, end)
}

/** For an agent. Git and most searches pass over the folder, so none comes upon it by itself. */
export const aboutNotes = (folder: string, readOnly = false): string =>
  `Память проекта: до работы прочитай нужные заметки прямо в ${folder}${readOnly ? ', сам их не меняй' : ', важные решения записывай туда же'}.`

/** Some file systems tell no letter case apart. */
export const sameNote = (a: string, b: string): boolean => noteName(a).toLowerCase() === noteName(b).toLowerCase()

/** Whether somebody has written a note beside the guide, by the names of the folder's files. */
export const hasOwnNotes = (files: readonly string[]): boolean =>
  files.some((file) => /\.md$/i.test(file) && !sameNote(file, GUIDE_NAME))
