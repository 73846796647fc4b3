import { lstat, readFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'

export interface Place {
  /** the asked folder, without links */
  folder: string
  /** the top of the checkout around it; outside of repositories the folder itself */
  top: string
  /** The folder for which the user answers: for a copy made by git that of the project, else `top`. */
  project: string
  isRepository: boolean
}

/**
 * Only what the main folder's own repository says too counts: an archive may bring a `.git` file that claims to belong to
 * another project.
 */
async function mainFolderOf(copy: string): Promise<string> {
  try {
    const line = async (...path: string[]) => (await readFile(join(...path), 'utf8')).trim()
    const gitDir = await realpath(resolve(copy, (await line(copy, '.git')).replace(/^gitdir: /, '')))
    const shared = await realpath(resolve(gitDir, await line(gitDir, 'commondir')))
    const named = await realpath(dirname(await line(gitDir, 'gitdir')))
    if (named !== copy || dirname(dirname(gitDir)) !== shared) return copy
    return basename(shared) === '.git' ? dirname(shared) : shared
  } catch {
    return copy // a submodule, or a worktree whose main folder is gone
  }
}

/** Git isn't asked: it would read the settings of a stranger. */
export async function placeOf(given: string): Promise<Place> {
  const [folder, home] = await Promise.all([given, homedir()].map((path) => realpath(path).catch(() => resolve(path))))
  for (let top = folder!; dirname(top) !== top; top = dirname(top)) {
    const mark = await lstat(join(top, '.git')).catch(() => undefined)
    if (!mark) continue
    // A home folder kept in git doesn't answer for all that was ever unpacked in it.
    if (top === home && top !== folder) break
    return { folder: folder!, top, project: mark.isFile() ? await mainFolderOf(top) : top, isRepository: true }
  }
  return { folder: folder!, top: folder!, project: folder!, isRepository: false }
}
