import { baseName } from '#pages/kit/format'
import { holds } from '#pages/model/files'
import type { FsEntry } from '#shared/project/files'

export interface Level {
  entries?: readonly FsEntry[]
  error?: string
}

/** The open folders by path, the root among them. */
export type Levels = ReadonlyMap<string, Level>

export type TreeRow = { key: string; depth: number } & ({ entry: FsEntry; open: boolean } | { error: string })

export const isFolder = ({ kind, toFolder }: FsEntry): boolean => kind === 'dir' || toFolder === true

/** The path as seen from a folder around it. */
export const below = (dir: string, path: string): string => path.slice(dir.replace(/[\\/]+$/, '').length + 1)

/** Drafts whose file is hidden, or was deleted or moved away: nothing else in the tree leads to them. */
function draftsWithoutEntry(dir: string, entries: readonly FsEntry[], drafts: readonly string[]): FsEntry[] {
  const names = new Set(entries.map(({ name }) => name))
  return drafts
    .filter((path) => holds(dir, path))
    .map((path): FsEntry => ({ name: below(dir, path), path, kind: 'file' }))
    .filter(({ name }) => !names.has(name.split(/[\\/]/)[0]!))
}

/** Drafts that no project's tree has a place for, such as of a file in an agent's copy: every tree leads to them. */
export const rowsOutside = (drafts: readonly string[], projects: readonly string[]): TreeRow[] =>
  drafts
    .filter((path) => path && !projects.some((root) => holds(root, path)))
    .map((path) => ({ key: path, depth: 0, entry: { name: baseName(path), path, kind: 'file' }, open: false }))

interface TreeOptions {
  /** The paths of files that were edited and not saved. */
  drafts?: readonly string[]
  /** The folders around this one; a link may lead back to one of them. */
  above?: readonly string[]
}

/** The tree as one list, from the top down. */
export function treeRows(levels: Levels, dir: string, { drafts = [], above = [] }: TreeOptions = {}): TreeRow[] {
  const { entries, error } = levels.get(dir) ?? {}
  const depth = above.length
  const around = [...above, dir]
  const place = around.join('\n')
  const listed = entries ? [...draftsWithoutEntry(dir, entries, drafts), ...entries] : []
  const rows = listed.flatMap((entry) => {
    const open = isFolder(entry) && levels.has(entry.path) && !around.includes(entry.path)
    // What lies behind a link may be shown in its own place too.
    const row = { key: `${place}\n${entry.path}`, depth, entry, open }
    return open ? [row, ...treeRows(levels, entry.path, { drafts, above: around })] : row
  })
  return error ? [{ key: `error:${place}`, depth, error }, ...rows] : rows
}

/** Opens a closed folder, or closes an open one with all that is open below it. */
export function toggled(levels: Levels, dir: string): Levels {
  if (!levels.has(dir)) return new Map(levels).set(dir, {})
  return new Map([...levels].filter(([path]) => !(path.startsWith(dir) && /^(?:$|[\\/])/.test(path.slice(dir.length)))))
}
