import { type Dirent, lstat } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { assertPlainPath, holdInside, PathGuardError, resolveInside, resolveRoot } from '#main/base/path-guards'
import { fileFailure } from '#shared/platform'
import type { FsEntry } from '#shared/project/files'
import { HEAVY_DIRS, SKIP_DIRS } from './names.ts'

/** File facts asked for at a time: other requests wait behind no more than these. */
const FACTS_AT_ONCE = 256

const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }).compare

function describe(prefix: string, found: Dirent): FsEntry {
  const { name } = found
  const kind = found.isSymbolicLink() ? 'symlink' : found.isDirectory() ? 'dir' : 'file'
  const entry: FsEntry = { name, path: prefix + name, kind }
  if (name.startsWith('.')) entry.hidden = true
  if (kind === 'dir' && HEAVY_DIRS.has(name)) entry.heavy = true
  return entry
}

/** With a callback, which for thousands of files takes half the time of `node:fs/promises`. */
const addFacts = (folder: string, entry: FsEntry) =>
  new Promise<void>((resolve) => {
    lstat(folder + sep + entry.name, (error, facts) => {
      if (!error) Object.assign(entry, { size: facts.size, mtime: facts.mtimeMs })
      resolve()
    })
  })

interface LevelOptions {
  showHidden: boolean
  namesOnly?: boolean
}

async function readLevel(folder: string, shownAs: string, { showHidden, namesOnly }: LevelOptions): Promise<FsEntry[]> {
  const prefix = join(shownAs, sep)
  const entries = (await readdir(folder, { withFileTypes: true }))
    .filter(({ name }) => !SKIP_DIRS.has(name) && (showHidden || !name.startsWith('.')))
    .map((found) => describe(prefix, found))
  const links = entries.filter(({ kind }) => kind === 'symlink')
  await Promise.all(
    links.map(async (link) => {
      const target = await stat(folder + sep + link.name).catch(() => undefined)
      if (target?.isDirectory()) link.toFolder = true
    }),
  )
  const files = namesOnly ? [] : entries.filter(({ kind }) => kind === 'file')
  for (let at = 0; at < files.length; at += FACTS_AT_ONCE) {
    await Promise.all(files.slice(at, at + FACTS_AT_ONCE).map((entry) => addFacts(folder, entry)))
  }
  return entries.sort((a, b) => Number(b.kind === 'dir') - Number(a.kind === 'dir') || byName(a.name, b.name))
}

/**
 * One level of a project's folders: folders first, then names in natural order. Paths begin with the root as it was
 * named, like those of searches and changes, also when the root is reached through a link.
 */
export async function fsTree(root: string, dir: string, options: LevelOptions): Promise<FsEntry[]> {
  const named = assertPlainPath(root)
  const top = await resolveRoot(named)
  const folder = await resolveInside(named, dir)
  let held = folder
  try {
    return await holdInside(top, folder, 'folder', (_, at) => {
      held = at
      return readLevel(at, join(named, relative(top, folder)), options)
    })
  } catch (error) {
    if (error instanceof PathGuardError) throw error
    throw new Error(`не удалось прочитать папку: ${fileFailure(error).replace(held, folder)}`)
  }
}
