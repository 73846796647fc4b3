// Trees of git that no checkout has: they are put together in an index of their own.

import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { batchIn, differences, filtersOf, gitDirOf, runGit, SAFE_WRITE, type Version } from '#main/base/git'
import { entryAt } from './working-tree.ts'

/** What an agent writes in is smaller. */
export const LARGE_BYTES = 128 * 1024
export const UPDATE_INDEX: readonly string[] = [...SAFE_WRITE, 'update-index', '--add', '--remove', '--replace', '-z']

/** Without a version the file goes. `commit`: some digests are longer than others. */
export const indexEntry = (commit: string, path: string, version: Version): string =>
  `${version || `0 ${'0'.repeat(commit.length)}`}\t${path}\0`

/** The tree of a commit, or another tree, after changes; `dir` has the files that they name. */
export async function changedTree(dir: string, commit: string, input: string, ...how: string[]): Promise<string> {
  const index = join(await gitDirOf(dir), `yelto-index-${randomUUID()}`)
  const env = { GIT_INDEX_FILE: index }
  // Else git has their contents.
  const files = how.includes('--stdin') ? input.split('\0').length : 0
  try {
    await runGit(dir, ['read-tree', commit], { env })
    await runGit(dir, [...(await batchIn(dir, files)), ...UPDATE_INDEX, ...how], { env, input, long: true })
    return (await runGit(dir, ['write-tree'], { env })).trim()
  } finally {
    await rm(index, { force: true })
  }
}

/** How git has stored large files, and how those stood then. With gigabytes of new pictures it would read half a minute each time. */
const stored = new Map<string, { state: string; version: Version }>()

/** In this state git stores the file in the same way. */
async function statesOf(dir: string, paths: readonly string[]): Promise<Map<string, string>> {
  const large = new Map<string, string>()
  for (const path of paths) {
    const entry = await entryAt(join(dir, path))
    if (!entry?.isFile() || entry.size <= LARGE_BYTES) continue
    large.set(path, [entry.mtimeMs, entry.ctimeMs, entry.size, entry.ino, entry.mode].join(' '))
  }
  const filters = await filtersOf(dir, [...large.keys()])
  for (const [path, filter] of filters) large.set(path, `${large.get(path)} ${filter}`)
  return large
}

/** The tree of a commit with these files as `dir` has them now. */
export async function treeWithFiles(dir: string, commit: string, paths: readonly string[]): Promise<string> {
  const states = await statesOf(dir, paths)
  const known = new Map<string, Version>()
  for (const [path, state] of states) {
    const former = stored.get(join(dir, path))
    if (former?.state === state) known.set(path, former.version)
  }
  const others = paths.filter((path) => !known.has(path))
  const tree = others.length > 0 ? await changedTree(dir, commit, others.join('\0'), '--stdin') : commit
  if (others.length > 0) {
    const changed = await differences(dir, commit, tree)
    for (const [path, state] of states) {
      const version = changed.get(path)?.[1]
      if (version) stored.set(join(dir, path), { state, version })
    }
  }
  if (known.size === 0) return tree
  const entries = [...known].map(([path, version]) => indexEntry(commit, path, version))
  return changedTree(dir, tree, entries.join(''), '--index-info').catch(() => {
    // Nobody has needed them for long, and git has thrown them away.
    for (const path of known.keys()) stored.delete(join(dir, path))
    return treeWithFiles(dir, commit, paths)
  })
}
