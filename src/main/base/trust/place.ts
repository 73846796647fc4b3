import { lstat, open, readFile, realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { isThere, pathKey } from '#shared/platform'

export interface Place {
  /** the asked folder, without links */
  folder: string
  /** the top of the checkout around it; outside of repositories the folder itself */
  top: string
  /** The folder for which the user answers: for a copy made by git that of the project, else `top`. */
  project: string
  /** The git folder behind such a copy: Claude Code keeps the answer under that of a bare repository. */
  shared?: string
  isRepository: boolean
}

/** Git takes no longer ones either. */
const LONGEST_LINE = 1024 * 1024
/** Two hashes, a name with its address, a time, and what was done. */
const FIRST_LINE = 1024

/** Rejects also for a pipe, on which reading would wait for ever. */
async function line(...path: string[]): Promise<string> {
  const file = join(...path)
  const found = await stat(file)
  if (!found.isFile() || found.size > LONGEST_LINE) throw new Error(`Недопустимый файл ${file}`)
  return (await readFile(file, 'utf8')).trim()
}

/** Where the `.git` file of a folder leads. */
const gitDirOf = async (folder: string): Promise<string> =>
  realpath(resolve(folder, (await line(folder, '.git')).replace(/^gitdir: /, '')))

/** The folder for which git made this part of a repository (`worktrees/…`). Rejects when it is gone. */
export const checkoutOf = async (gitDir: string): Promise<string> =>
  realpath(dirname(resolve(gitDir, await line(gitDir, 'gitdir'))))

/**
 * Only what the main folder's own repository says too counts: an archive may bring a `.git` file that claims to belong to
 * another project.
 */
async function mainFolderOf(copy: string): Promise<Pick<Place, 'project' | 'shared'>> {
  try {
    const gitDir = await gitDirOf(copy)
    const shared = await realpath(resolve(gitDir, await line(gitDir, 'commondir')))
    // Git writes the full path without links. An archive can't know it, but can name a link that leads there.
    const checkout = await line(gitDir, 'gitdir')
    const isOwn = isAbsolute(checkout) && pathKey(checkout) === pathKey(join(copy, '.git'))
    if (!isOwn || dirname(dirname(gitDir)) !== shared) return { project: copy }
    // A bare repository may be kept as ".bare" in the project, whose ".git" file leads there.
    const above = dirname(shared)
    const isAbove = basename(shared) === '.git' || (await gitDirOf(above).catch(() => undefined)) === shared
    return { project: isAbove ? above : shared, shared }
  } catch {
    return { project: copy } // a submodule, or a worktree whose main folder is gone
  }
}

/** Each clone has a server in its settings. */
const hasServer = (project: string): Promise<boolean> =>
  line(project, '.git/config').then(
    (settings) => /^\s*\[remote\b/im.test(settings),
    () => true,
  )

/** The repository came from somewhere else, by the first line of its log. Of newer repositories only git can read that. */
export async function wasCloned(project: string): Promise<boolean> {
  if (await isThere(join(project, '.git/reftable'))) return hasServer(project)
  const log = join(project, '.git/logs/HEAD')
  // The log of years is long, and a pipe would keep us waiting.
  const file = (await stat(log).catch(() => undefined))?.isFile() ? await open(log) : undefined
  if (!file) return false
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(FIRST_LINE))
    return buffer.toString('utf8', 0, bytesRead).split('\n', 1)[0]!.includes('\tclone: from ')
  } finally {
    await file.close()
  }
}

/**
 * While an agent runs a command, its sandbox may put a folder of this name, in which git sees no repository, wherever the agent may
 * write and there is none. Claude Code's fills it with empty folders, and may leave it there.
 */
async function markIn(folder: string) {
  const mark = await lstat(join(folder, '.git')).catch(() => undefined)
  return mark?.isDirectory() && !(await isThere(join(folder, '.git/HEAD'))) ? undefined : mark
}

/** Git isn't asked: it would read the settings of a stranger. */
export async function placeOf(given: string): Promise<Place> {
  const [folder, home] = await Promise.all([given, homedir()].map((path) => realpath(path).catch(() => resolve(path))))
  for (let top = folder!; dirname(top) !== top; top = dirname(top)) {
    const mark = await markIn(top)
    if (!mark) continue
    // A home folder kept in git doesn't answer for all that was ever unpacked in it.
    if (top === home && top !== folder) break
    const main = mark.isFile() ? await mainFolderOf(top) : { project: top }
    return { folder: folder!, top, ...main, isRepository: true }
  }
  return { folder: folder!, top: folder!, project: folder!, isRepository: false }
}
