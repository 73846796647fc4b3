import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rm, rmdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { gitLineOrEmpty } from '#main/base/git'
import { existingFolder, projectFile } from '#main/base/path-guards'
import { isTrusted } from '#main/base/trust'
import { decodeText, fsWrite } from '#main/project/files'
import { orMissing, readWithRetry, writeIfMissing } from '#shared/platform'
import {
  GUIDE_NAME,
  hasOwnNotes,
  MEMORY_FOLDER,
  type MemoryList,
  noteName,
  sameNote,
  wikiLinks,
} from '#shared/project/notes'
import { GUIDE_TEXT } from './guide.ts'

const ENDING = /\.md$/i
const NO_COMMITS = `# Память проекта хранится на этом компьютере: её видят вы и агенты, но не git.
# Чтобы вести её вместе с командой, удалите этот файл и закоммитьте заметки.
*
`
const MAX_NAME = 200
const FORBIDDEN = /[\\/:*?"<>|\x00-\x1f]/
/** Windows keeps these names for devices. */
const RESERVED = /^(con|prn|aux|nul|(com|lpt)[1-9])$/i
/** Leaves room for what a rescued text adds to the name, within `MAX_NAME` and the 255 bytes of a file's name. */
const RESCUED_STEM_BYTES = 180

/** Whether a name is allowed; the pages and the server have a rule each. */
export type NameRule = (name: string) => boolean

const anyFileName: NameRule = (name) => name.length <= MAX_NAME && !FORBIDDEN.test(name)

export function checkedName(given: string, fits = anyFileName): string {
  const name = noteName(given)
  if (!name || !fits(name) || RESERVED.test(name)) throw new Error('Недопустимое имя заметки')
  return name
}

const folderOf = (root: string): string => join(root, MEMORY_FOLDER)
const stemOf = (file: string): string => file.replace(ENDING, '')
const noteFiles = async (root: string) => (await readdir(folderOf(root))).filter((file) => ENDING.test(file))

/**
 * Agents give files names that are refused for new notes, such as "Что дальше?.md". And "План..md" is listed with its dot: it
 * is another note than "План".
 */
export async function listedName(root: string, given: string): Promise<string> {
  const files = await noteFiles(root).catch((): string[] => [])
  // A name that the folder itself has is no path.
  return files.some((file) => stemOf(file) === given) ? given : checkedName(given)
}

/** A note whose ending is in capitals is listed, so it has to open as well. */
async function pathOf(root: string, name: string): Promise<string> {
  const files = await noteFiles(root).catch((): string[] => [])
  const usual = `${name}.md`
  return join(folderOf(root), files.includes(usual) ? usual : (files.find((file) => stemOf(file) === name) ?? usual))
}

export interface WholeNote {
  name: string
  text: string
  updatedAt: number
}

/** Where the note really lies: it may be a link. */
async function realNote(root: string, path: string): Promise<string> {
  const real = await projectFile(root, path)
  if (!ENDING.test(real)) throw new Error('Это не заметка, а ссылка на файл другого вида')
  return real
}

async function readNote(root: string, given: string) {
  const path = await realNote(root, given)
  const about = await stat(path)
  if (!about.isFile()) throw new Error('Это не файл')
  return { bytes: await readFile(path), updatedAt: about.mtimeMs }
}

/** The newest first; nothing when the folder cannot be read. */
export async function readNotes(root: string): Promise<WholeNote[] | undefined> {
  const files = await noteFiles(root).catch(() => undefined)
  if (!files) return undefined
  const notes: WholeNote[] = []
  for (const file of files) {
    try {
      const { bytes, updatedAt } = await readNote(root, join(folderOf(root), file))
      notes.push({ name: stemOf(file), text: bytes.toString(), updatedAt })
    } catch {
      // Gone meanwhile, or a folder: the other notes still count.
    }
  }
  return notes.sort((a, b) => b.updatedAt - a.updatedAt)
}

/**
 * The folder of notes of which agents are told; empty where nobody has written any beside the guide, or where the user doesn't trust
 * whoever has.
 */
export async function notesForAgents(root: string): Promise<string> {
  const files = await noteFiles(root).catch((): string[] => [])
  return hasOwnNotes(files) && (await isTrusted(root)) ? folderOf(root) : ''
}

export async function listMemory(root: string): Promise<MemoryList> {
  const notes = await readNotes(root)
  const listed = (notes ?? []).map(({ name, text, updatedAt }) => ({ name, links: wikiLinks(text), updatedAt }))
  return { exists: notes !== undefined, notes: listed }
}

// The names below come from `checkedName` or `listedName`.

/**
 * Empty where there is none. Fails for a note that can't be read now or is not in UTF-8: whoever saved what he sees of it
 * would destroy it.
 */
export async function readMemory(root: string, name: string): Promise<string> {
  const reading = readWithRetry(async () => readNote(root, await pathOf(root, name)))
  const note = await orMissing(reading).catch((error: NodeJS.ErrnoException) => {
    if (error.syscall) throw error
  })
  return note ? decodeText(note.bytes) : ''
}

/** A new one stays out of git, unless the project has committed notes before. */
async function makeFolder(root: string): Promise<void> {
  // In place of a project that was moved away agents would find an empty one.
  await existingFolder(root)
  const folder = await projectFile(root, MEMORY_FOLDER)
  if (existsSync(folder)) return
  const isCommitted = await gitLineOrEmpty(root, ['ls-files', '--', MEMORY_FOLDER])
  await mkdir(folder, { recursive: true })
  if (isCommitted) return
  await writeIfMissing(join(folder, '.gitignore'), NO_COMMITS).catch(async (error: unknown) => {
    // Where there is a folder, the next note would take this for done.
    await rmdir(folder).catch(() => {})
    throw error
  })
}

/** The file is replaced whole: an end in the midst of it costs neither text. */
export async function writeMemory(root: string, name: string, content: string): Promise<void> {
  await makeFolder(root)
  const path = await pathOf(root, name)
  await realNote(root, path)
  // Not the real path: on a network drive of Windows that is an address, to which nothing is written.
  const written = await fsWrite(path, content)
  if (!written.ok) throw new Error(written.error)
}

export async function deleteMemory(root: string, name: string): Promise<void> {
  await projectFile(root, MEMORY_FOLDER)
  await rm(await pathOf(root, name), { force: true })
}

/** Never replaces a note. Answers the name of the one that stood in the way, if any. */
export async function createMemory(root: string, name: string, content: string): Promise<string | undefined> {
  await makeFolder(root)
  const names = (await noteFiles(root)).map(stemOf)
  const present = names.includes(name) ? name : names.find((other) => sameNote(other, name))
  if (present !== undefined) return present
  return (await writeIfMissing(join(folderOf(root), `${name}.md`), content)) ? undefined : name
}

export async function initMemory(root: string): Promise<MemoryList> {
  await createMemory(root, GUIDE_NAME, GUIDE_TEXT)
  return listMemory(root)
}

/** Saves where nobody can be asked: when the note no longer reads as `base`, it stays and the text gets a new note. */
export async function rescueMemory(root: string, name: string, content: string, base: string): Promise<void> {
  const textOf = (note: string) => readMemory(root, note).catch(() => undefined)
  const present = await textOf(name)
  if (present === base || present === content) return writeMemory(root, name, content)
  const letters = [...name]
  while (Buffer.byteLength(letters.join('')) > RESCUED_STEM_BYTES) letters.pop()
  for (let count = 1; ; count++) {
    const taken = await createMemory(root, `${letters.join('')} (моя правка${count > 1 ? ` ${count}` : ''})`, content)
    if (taken === undefined || (await textOf(taken)) === content) return
  }
}
