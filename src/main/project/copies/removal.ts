import { existsSync } from 'node:fs'
import { cp, lstat, mkdir, readlink, rename, symlink, unlink } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { branchOf, discardDirOf, gitLine, gitLineOrEmpty, headOf, runGit, withGitWrite } from '#main/base/git'
import { excludeServiceFiles } from '#main/project/files'
import { fileDigest, PRIVATE_FOLDER } from '#shared/platform'
import { SKIP_DIRS } from './bootstrap.ts'
import { forgetWorktree } from './creation.ts'
import type { PaneCopy } from './pane-copy.ts'
import { entryAt, ignoredPaths, LONG_PATHS, looseEntries } from './working-tree.ts'

/** Dependencies and caches of tools. */
const REINSTALLED = /(?:^|\/)(?:node_modules|\.?venv|\.\w+_cache)(?:\/|$)/

/** The commits are those of the pane's branch, and of whatever else its agent has checked out. */
export async function unreleasedWork({ repo, copy, branch }: PaneCopy): Promise<{ files: number; commits: number }> {
  const range = ['HEAD', `refs/heads/${branch}`, '--not', await headOf(repo)]
  const commits = Number(await gitLine(copy, ['rev-list', '--count', '--ignore-missing', ...range, '--']))
  return { files: (await looseEntries(copy)).length, commits }
}

/** Without a branch in the main folder nothing counts as released: its HEAD may be gone in a moment. */
async function isReleased(paneCopy: PaneCopy): Promise<boolean> {
  if (!(await branchOf(paneCopy.repo))) return false
  const { files, commits } = await unreleasedWork(paneCopy)
  return files === 0 && commits === 0
}

/** No release takes along what git ignores, so what was made or changed in the copy exists nowhere else. */
async function existsOnlyHere({ repo, copy }: PaneCopy, path: string): Promise<boolean> {
  // Without its rules git would take the files beside it for new work.
  if (basename(path) === '.gitignore' || REINSTALLED.test(path)) return false
  const entry = await lstat(join(copy, path))
  if (entry.isDirectory()) return !SKIP_DIRS.has(basename(path).toLowerCase())
  if (!entry.isFile()) return false
  return (await fileDigest(join(copy, path))) !== (await fileDigest(join(repo, path)).catch(() => ''))
}

/** Between two disks the original stays. */
async function move(from: string, to: string) {
  await mkdir(dirname(to), { recursive: true, mode: PRIVATE_FOLDER })
  await rename(from, to).catch(() => cp(from, to, { recursive: true, verbatimSymlinks: true }))
}

/** When git refuses, the copy is left as it was. */
async function removeFolder(paneCopy: PaneCopy) {
  const { repo, copy, links, createdAt } = paneCopy
  const keptIn = join(await discardDirOf(repo), `${basename(copy)}-${createdAt}`)
  const taken = new Map<string, () => Promise<void>>()
  try {
    for (const path of await ignoredPaths(copy)) {
      if (!(await existsOnlyHere(paneCopy, path))) continue
      const [own, kept] = [join(copy, path), join(keptIn, path)]
      await move(own, kept)
      taken.set(own, () => move(kept, own))
    }
    // Before the folder, so that nothing can reach the main folder's files through them.
    for (const link of links) {
      if (!(await entryAt(link))?.isSymbolicLink()) continue
      const target = await readlink(link)
      await unlink(link)
      taken.set(link, () => symlink(target, link, 'junction'))
    }
    // Never by force: git refuses for a file written just now, and for a repository inside, whose commits lie only here.
    const remove = ['-c', 'status.showUntrackedFiles=normal', 'worktree', 'remove', '--', copy]
    await runGit(repo, [...LONG_PATHS, ...remove], { long: true })
  } catch (error) {
    if (existsSync(copy)) for (const [path, putBack] of taken) if (!existsSync(path)) await putBack()
    throw error
  }
  if (existsSync(keptIn)) console.warn(`[parallel] файлы копии ${copy} вне git сохранены в ${keptIn}`)
}

/** True when the copy is gone. One of which it is not certain that all its work is released stays. */
export async function removePaneCopy(paneCopy: PaneCopy): Promise<boolean> {
  const { repo, copy, branch } = paneCopy
  if (!existsSync(copy)) {
    await forgetWorktree(repo, copy)
    return true
  }
  try {
    await excludeServiceFiles(repo)
    if (!(await isReleased(paneCopy))) return false
    await withGitWrite(repo, async () => {
      // The wait for the lock may have been long.
      if (!(await isReleased(paneCopy))) return
      await removeFolder(paneCopy)
      await gitLineOrEmpty(repo, ['branch', '-d', '--', branch])
    })
  } catch (error) {
    console.warn(`[parallel] копия ${copy} оставлена:`, error)
  }
  return !existsSync(copy)
}
