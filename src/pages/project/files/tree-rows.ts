import type { FsEntry } from '#shared/project/files'

export interface Level {
  entries?: readonly FsEntry[]
  error?: string
}

/** The open folders by path, the root among them. */
export type Levels = ReadonlyMap<string, Level>

export type TreeRow = { key: string; depth: number } & ({ entry: FsEntry; open: boolean } | { error: string })

export const isFolder = ({ kind, toFolder }: FsEntry): boolean => kind === 'dir' || toFolder === true

/** The tree as one list, from the top down. `above`: the folders around this one; a link may lead back to one of them. */
export function treeRows(levels: Levels, dir: string, above: readonly string[] = []): TreeRow[] {
  const { entries = [], error } = levels.get(dir) ?? {}
  const depth = above.length
  const around = [...above, dir]
  const place = around.join('\n')
  const rows = entries.flatMap((entry) => {
    const open = isFolder(entry) && levels.has(entry.path) && !around.includes(entry.path)
    // What lies behind a link may be shown in its own place too.
    const row = { key: `${place}\n${entry.path}`, depth, entry, open }
    return open ? [row, ...treeRows(levels, entry.path, around)] : row
  })
  return error ? [{ key: `error:${place}`, depth, error }, ...rows] : rows
}

/** Opens a closed folder, or closes an open one with all that is open below it. */
export function toggled(levels: Levels, dir: string): Levels {
  if (!levels.has(dir)) return new Map(levels).set(dir, {})
  return new Map([...levels].filter(([path]) => !(path.startsWith(dir) && /^(?:$|[\\/])/.test(path.slice(dir.length)))))
}
