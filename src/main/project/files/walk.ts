import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { holdInside } from '#main/base/path-guards'
import { HEAVY_DIRS, SKIP_DIRS } from './names.ts'

/** Folders read at a time: other requests wait behind no more than these. */
const FOLDERS_AT_ONCE = 16

/**
 * Where agents put worktrees within a project: all its files once more. Elsewhere a worktree may be the user's only checkout
 * of a bare repository.
 */
const AGENTS_WORKTREES = /(?:^|\/)(?:\.claude\/worktrees|\.worktrees)$/

const isWalked = (path: string, name: string): boolean =>
  !SKIP_DIRS.has(name) && !HEAVY_DIRS.has(name) && !AGENTS_WORKTREES.test(path)

/** A folder that cannot be read holds nothing. */
const entriesOf = (top: string, folder: string) =>
  holdInside(top, join(top, folder), 'folder', (_, at) => readdir(at, { withFileTypes: true })).catch(() => [])

/** The regular files below the real path `top`, breadth first, as relative paths with forward slashes. */
export async function walkFiles(top: string, cap: number): Promise<string[]> {
  const files: string[] = []
  const folders = ['']
  while (folders.length > 0 && files.length < cap) {
    const next = folders.splice(0, FOLDERS_AT_ONCE)
    const levels = await Promise.all(next.map((folder) => entriesOf(top, folder)))
    levels.forEach((level, place) => {
      for (const entry of level) {
        const path = next[place] + entry.name
        if (entry.isFile()) files.push(path)
        else if (entry.isDirectory() && isWalked(path, entry.name)) folders.push(`${path}/`)
      }
    })
  }
  return files.slice(0, cap)
}
