import { open, readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { decodeText } from '#main/project/files'
import { parseFrontmatter, validateSlug } from '#shared/library/items'
import { fileFailure, isMissing, writeTextAtomic } from '#shared/platform'
import type { AgentSkillEntry, MemoryNoteEntry } from '#shared/team/teammates'

// An agent's home folder: its memory notes and its skills. The agent itself writes there too.

const NOTE_CAP = 64 * 1024
const SKILL_CAP = 256 * 1024
/** At most, of what counts as one in a text's length. */
const CHARACTER_BYTES = 3
const ENDING = /\.md$/i
const FORBIDDEN = /[\\/:*?"<>|\x00-\x1f]/
/** Windows keeps these names for devices. */
const RESERVED = /^(con|prn|aux|nul|(com|lpt)[1-9])$/i

const memoryOf = (home: string) => join(home, 'memory')
const skillsOf = (home: string) => join(home, 'skills')

function checkedName(name: string, fits: (name: string) => boolean): string {
  if (!name || !fits(name) || RESERVED.test(name)) throw new Error('недопустимое имя заметки')
  return name
}

const givenName = (given: string) => given.replace(ENDING, '').trim()

/** Any name that a file can have: the agent chooses its own. */
const presentName = (given: string): string =>
  checkedName(givenName(given), (name) => name.length <= 200 && !FORBIDDEN.test(name) && !/^\.+$/.test(name))

const newName = (given: string): string =>
  checkedName(givenName(given).replace(/[ .]+$/, ''), (name) => /^[\wа-яёА-ЯЁ .()-]{1,120}$/.test(name))

async function noteFiles(home: string): Promise<string[]> {
  const entries = await readdir(memoryOf(home), { withFileTypes: true }).catch(() => []) // no notes yet
  return entries.filter((entry) => entry.isFile() && ENDING.test(entry.name)).map(({ name }) => name)
}

/** The note's file, whose ending may be in capitals. */
async function presentFile(home: string, name: string): Promise<string | undefined> {
  const files = await noteFiles(home)
  const file = files.find((file) => file === `${name}.md`) ?? files.find((file) => file.replace(ENDING, '') === name)
  return file && join(memoryOf(home), file)
}

/** The newest first. */
async function notesIn(home: string) {
  const notes = await Promise.all(
    (await noteFiles(home)).map(async (file) => {
      const path = join(memoryOf(home), file)
      const facts = await stat(path).catch(() => undefined) // gone meanwhile
      return facts ? [{ path, name: file.replace(ENDING, ''), size: facts.size, mtime: facts.mtimeMs }] : []
    }),
  )
  return notes.flat().sort((a, b) => b.mtime - a.mtime)
}

export const listMemory = async (home: string): Promise<MemoryNoteEntry[]> =>
  (await notesIn(home)).map(({ name, size, mtime }) => ({ name, size, mtime }))

/** As many bytes as so many characters may take. An agent may have let a file grow without end. */
async function beginningOf(path: string, length: number): Promise<Buffer> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(
      Buffer.alloc(length * CHARACTER_BYTES),
      0,
      length * CHARACTER_BYTES,
      0,
    )
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/** For editing, so only what can be written back whole. The empty text for a file that is not there. */
async function editableText(path: string, cap: number): Promise<string> {
  const bytes = await beginningOf(path, cap + 1).catch((error) => {
    if (isMissing(error)) return Buffer.alloc(0)
    throw new Error(`Файл не читается: ${fileFailure(error)}`)
  })
  // The last character may be cut in two.
  const text = decodeText(bytes, bytes.length === (cap + 1) * CHARACTER_BYTES)
  if (text.length > cap)
    throw new Error('Файл слишком велик для этого редактора — откройте его в домашней папке агента.')
  return text
}

/** The empty text for a note that is not there. */
export async function readMemory(home: string, given: string): Promise<string> {
  const file = await presentFile(home, presentName(given))
  return file ? editableText(file, NOTE_CAP) : ''
}

/** A new note needs a plain name; one that the agent has made keeps its own. */
export async function writeMemory(home: string, given: string, text: string): Promise<void> {
  const present = await presentFile(home, givenName(given))
  await writeTextAtomic(present ?? join(memoryOf(home), `${newName(given)}.md`), text.slice(0, NOTE_CAP))
}

export async function deleteMemory(home: string, given: string): Promise<void> {
  const file = await presentFile(home, presentName(given))
  if (file) await rm(file, { force: true })
}

/** The notes that say something, the newest first. */
export async function readAllMemory(home: string): Promise<{ name: string; text: string }[]> {
  const notes: { name: string; text: string }[] = []
  for (const { path, name } of await notesIn(home)) {
    const bytes = await beginningOf(path, NOTE_CAP).catch(() => '') // gone meanwhile
    const text = bytes.toString().slice(0, NOTE_CAP)
    if (text.trim()) notes.push({ name, text })
  }
  return notes
}

function skillFolder(home: string, slug: string): string {
  const fault = validateSlug(slug)
  if (fault) throw new Error(fault)
  return join(skillsOf(home), slug)
}

const SKILL_FILE = 'SKILL.md'

export async function listSkills(home: string): Promise<AgentSkillEntry[]> {
  const entries = await readdir(skillsOf(home), { withFileTypes: true }).catch(() => []) // no skills yet
  const slugs = entries.filter((entry) => entry.isDirectory() && !validateSlug(entry.name)).map(({ name }) => name)
  const skills = await Promise.all(
    slugs.map(async (slug) => {
      const path = join(skillsOf(home), slug, SKILL_FILE)
      const text = await readFile(path, 'utf8').catch(() => undefined) // a folder without a skill
      if (text === undefined) return []
      const { name, description } = parseFrontmatter(text)
      return [{ slug, name: name || slug, description, path }]
    }),
  )
  return skills.flat().sort((a, b) => a.slug.localeCompare(b.slug))
}

export const readSkill = async (home: string, slug: string): Promise<string> =>
  editableText(join(skillFolder(home, slug), SKILL_FILE), SKILL_CAP)

export async function writeSkill(home: string, slug: string, given: string): Promise<void> {
  const path = join(skillFolder(home, slug), SKILL_FILE)
  const head = ['---', `name: ${slug}`, 'description: ""', '---', '', '']
  const text = parseFrontmatter(given).hasFrontmatter ? given : head.join('\n') + given
  await writeTextAtomic(path, text.slice(0, SKILL_CAP))
}

export const deleteSkill = async (home: string, slug: string): Promise<void> =>
  rm(skillFolder(home, slug), { recursive: true, force: true })
