import type { Dirent } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { FsEntry } from '#shared/files'
import { assertPlainPath, insideRoot } from './plain-path.ts'

/** Left out of the list of project files. */
const SKIP_DIRS = new Set(['.git'])

const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

async function describe(folder: string, entry: Dirent): Promise<FsEntry> {
  const { name } = entry
  const path = join(folder, name)
  const common = { name, path, ...(name.startsWith('.') && { hidden: true as const }) }
  if (entry.isSymbolicLink()) return { ...common, kind: 'symlink' }
  if (entry.isDirectory()) return { ...common, kind: 'dir' }
  const facts = await stat(path).catch(() => undefined)
  return { ...common, kind: 'file', ...(facts && { size: facts.size, mtime: facts.mtimeMs }) }
}

/** One level of a project's folders: folders first, then names in natural order. */
export async function fsTree(root: unknown, dir: string, showHidden: boolean): Promise<FsEntry[]> {
  const base = assertPlainPath(root)
  try {
    const folder = await insideRoot(base, dir || base)
    const entries = await readdir(folder, { withFileTypes: true })
    const shown = entries.filter(({ name }) => !SKIP_DIRS.has(name) && (showHidden || !name.startsWith('.')))
    const level = await Promise.all(shown.map((entry) => describe(folder, entry)))
    const rank = ({ kind }: FsEntry) => (kind === 'dir' ? 0 : 1)
    return level.sort((a, b) => rank(a) - rank(b) || byName.compare(a.name, b.name))
  } catch (error) {
    throw new Error(`не удалось прочитать папку: ${(error as Error).message}`)
  }
}

export async function fsMkdir(path: unknown): Promise<void> {
  await mkdir(assertPlainPath(path), { recursive: true })
}
