import type { FsEntry } from '#shared/project/files'

export interface Level {
  entries?: readonly FsEntry[]
  error?: string
}

/** The open folders by path, the root among them. */
export type Levels = ReadonlyMap<string, Level>

export type TreeRow = { key: string; depth: number } & ({ entry: FsEntry; open: boolean } | { error: string })

/** The tree as one list, from the top down. */
export function treeRows(levels: Levels, dir: string, depth = 0): TreeRow[] {
  const { entries = [], error } = levels.get(dir) ?? {}
  const rows = entries.flatMap((entry) => {
    const open = entry.kind === 'dir' && levels.has(entry.path)
    const row = { key: entry.path, depth, entry, open }
    return open ? [row, ...treeRows(levels, entry.path, depth + 1)] : row
  })
  return error ? [{ key: `error:${dir}`, depth, error }, ...rows] : rows
}

/** Opens a closed folder, or closes an open one with all that is open below it. */
export function toggled(levels: Levels, dir: string): Levels {
  if (!levels.has(dir)) return new Map(levels).set(dir, {})
  return new Map([...levels].filter(([path]) => !(path.startsWith(dir) && /^(?:$|[\\/])/.test(path.slice(dir.length)))))
}
