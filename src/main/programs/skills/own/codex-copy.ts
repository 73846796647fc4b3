// The copy of a skill that Codex reads. It may be missing, differ, be the same folder through a link, or be another skill.
import { type Dirent, existsSync, type Stats } from 'node:fs'
import { cp, lstat, mkdir, readdir, readFile, readlink, realpath, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { projectFile, READ_AT_ONCE } from '#main/base/path-guards'
import { readOptional } from '#main/base/platform'
import { orMissing, replaceText, userMessage } from '#shared/platform'
import { copyToSkillBackup, moveToSkillBackup } from '../backup.ts'
import { INSTALL_MARKER } from '../marker.ts'
import { DISABLED_FILE, removeSkillVisibility, SKILL_FILE, setSkillVisibility } from '../visibility/switches.ts'
import type { SkillFolders } from './places.ts'

export const FOREIGN_COPY = 'В Codex есть скилл с таким именем и другим содержимым — оставлен как есть.'
/** A folder with more than these is compared only so far. */
const MOST_COMPARED = 800
/** Left by a write that was cut off. */
const TEMPORARY = /\.tmp-\d+-\d+$|\.\d+\.[0-9a-z]+\.tmp$/

/** Left in each copy by whoever uses it: what Python has compiled, and how Finder showed the folder. */
const LEFT = /^(?:__pycache__|\.DS_Store)$/
const isPart = (name: string) => !TEMPORARY.test(name) && !LEFT.test(name)

const isSkillText = (name: string) => name === SKILL_FILE || name === DISABLED_FILE
const kindOf = (entry: Stats | Dirent) => (entry.isSymbolicLink() ? 'link' : entry.isDirectory() ? 'folder' : 'file')
const readIf = (path: string): Promise<string | undefined> => readOptional(path).catch(() => undefined)

/** The skill's text, also where an older layout has switched it off. */
export async function readSkillText(
  dir: string,
): Promise<{ file: string; text: string; disabled: boolean } | undefined> {
  for (const name of [SKILL_FILE, DISABLED_FILE]) {
    const file = join(dir, name)
    const text = await readIf(file)
    if (text !== undefined) return { file, text, disabled: name === DISABLED_FILE }
  }
}

const entriesOf = (dir: string) => readdir(dir, { withFileTypes: true }).catch(() => [])
/** For who writes over them or deletes them next: rejects for a folder that can't be read now. */
const allEntriesOf = async (dir: string) => (await orMissing(readdir(dir, { withFileTypes: true }))) ?? []

/** A quick look at everything beside the text: what the skill has, the copy has in the same size. */
export async function extrasDrifted(dir: string, copy: string): Promise<boolean> {
  let compared = 0
  async function differ(folder: string, twin: string): Promise<boolean> {
    for (const entry of await entriesOf(folder)) {
      if ((folder === dir && isSkillText(entry.name)) || !isPart(entry.name)) continue
      if (++compared > MOST_COMPARED) return false
      const [mine, other] = [join(folder, entry.name), join(twin, entry.name)]
      if (entry.isDirectory()) {
        if (await differ(mine, other)) return true
        continue
      }
      const [size, otherSize] = await Promise.all(
        [mine, other].map((path) =>
          stat(path).then(
            ({ size }) => size,
            () => -1,
          ),
        ),
      )
      // Neither has a size where both are links that lead nowhere.
      if (size !== otherSize) return true
    }
    return false
  }
  return differ(dir, copy)
}

/**
 * The folder has something that the other has not, or not byte for byte: that must not get lost. With `inBoth` only
 * files count that both have.
 */
async function hasMore(folder: string, other: string, inBoth = false): Promise<boolean> {
  for (const entry of await allEntriesOf(folder)) {
    if (!isPart(entry.name)) continue
    const [mine, twin] = [join(folder, entry.name), join(other, entry.name)]
    const found = await orMissing(lstat(twin))
    if (found && kindOf(found) !== kindOf(entry)) return true
    const content = (path: string) =>
      (entry.isSymbolicLink() ? readlink(path, 'buffer') : readFile(path, { flag: READ_AT_ONCE })).catch(
        () => undefined,
      )
    if (entry.isDirectory()) {
      if (await hasMore(mine, twin, inBoth)) return true
    } else {
      const [own, same] = await Promise.all([content(mine), content(twin)])
      if (same ? !own?.equals(same) : !inBoth) return true
    }
  }
  return false
}

export interface CodexCopy {
  /** `linked`: both names lead to one folder. `ours`: it has the skill's text. */
  kind: 'none' | 'linked' | 'ours' | 'foreign'
  /** The copy has something that the skill has not. */
  hasMore: boolean
}

export async function lookAtCodexCopy({ dir, codexDir }: SkillFolders): Promise<CodexCopy> {
  const [real, copy] = await Promise.all([dir, codexDir].map((path) => realpath(path).catch(() => undefined)))
  if (!copy || (await allEntriesOf(copy)).length === 0) return { kind: 'none', hasMore: false }
  if (real === copy) return { kind: 'linked', hasMore: false }
  const [own, copied] = await Promise.all([readSkillText(dir), readSkillText(codexDir)])
  const kind = own && own.text === copied?.text ? 'ours' : 'foreign'
  return { kind, hasMore: await hasMore(copy, dir) }
}

/** Before the copy is written over: what will be replaced stays in the backup folder. Answers where, for the user. */
export async function keepDifferingCopy({ dir, codexDir }: SkillFolders): Promise<string | undefined> {
  if (!(await hasMore(codexDir, dir, true))) return undefined
  return `Прежняя копия для Codex была другой, она лежит в ${await copyToSkillBackup(codexDir)}`
}

/**
 * Whether it goes along. Node refuses to copy a link over one that leads to the same place, as that of a virtual environment
 * to its Python, and a folder over a file: the old one makes room.
 */
async function goesAlong(from: string, to: string): Promise<boolean> {
  if (!isPart(basename(from))) return false
  const [own, old] = await Promise.all([lstat(from), orMissing(lstat(to))])
  if (old && (kindOf(own) === 'link' || kindOf(own) !== kindOf(old))) await rm(to, { recursive: true })
  return true
}

/** Brings the copy up to the skill. What the skill no longer has stays in it, but for the library's claim to it. */
async function copyForCodex({ dir, codexDir, target: { root } }: SkillFolders): Promise<void> {
  const text = join(dir, SKILL_FILE)
  if (root) await projectFile(root, text)
  await mkdir(codexDir, { recursive: true })
  await rm(join(codexDir, INSTALL_MARKER), { force: true })
  // The text comes last: Codex takes up a folder as soon as it has one.
  for (const { name } of await allEntriesOf(dir)) {
    if (isSkillText(name)) continue
    await cp(join(dir, name), join(codexDir, name), { recursive: true, verbatimSymlinks: true, filter: goesAlong })
  }
  await replaceText(join(codexDir, SKILL_FILE), await readFile(text, 'utf8'), { foreign: true })
}

/** Answers what went wrong, in words for the user. */
export async function syncToCodex(folders: SkillFolders): Promise<string | undefined> {
  if (!existsSync(join(folders.dir, SKILL_FILE))) return 'Файл скилла не найден.'
  try {
    if ((await lookAtCodexCopy(folders)).kind !== 'linked') await copyForCodex(folders)
  } catch (error) {
    return `Не удалось скопировать для Codex: ${userMessage(error)}`
  }
}

export const removeCodexCopy = async ({ codexDir }: SkillFolders, copy: CodexCopy): Promise<unknown> =>
  copy.hasMore ? moveToSkillBackup(codexDir) : rm(codexDir, { recursive: true, force: true })

/** Ends what Codex has of a skill that is for Claude Code only. Answers a warning. */
export async function withdrawFromCodex(folders: SkillFolders, copy: CodexCopy): Promise<string | undefined> {
  const { kind } = copy
  if (kind === 'none') return undefined
  if (kind === 'foreign') return FOREIGN_COPY
  // A linked skill has one folder with its only text, which must stay.
  const linked = kind === 'linked'
  const reply = await (linked
    ? setSkillVisibility(folders.target, 'codex', false)
    : removeSkillVisibility(folders.target, ['codex']))
  if (!reply.ok) return reply.error
  if (linked) return undefined
  return removeCodexCopy(folders, copy).then(
    () => undefined,
    (error) => `Копия для Codex осталась, и он её видит: ${userMessage(error)}`,
  )
}
