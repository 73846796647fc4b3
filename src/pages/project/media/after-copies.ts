import type { MediaItem, PaneMedia } from '#shared/window/state'
import { mergeMedia } from './media-list.ts'

/** By its path in an agent's copy that has gone: the file as the project has it. */
export type Moved = ReadonlyMap<string, MediaItem>

export async function findMoved(items: readonly MediaItem[]): Promise<Moved> {
  const found = await Promise.all(
    items.map(async (item): Promise<[string, MediaItem][]> => {
      const { exists, path, mtimeMs } = await yelto.pathResolve(item.path, '')
      return exists && path !== item.path ? [[item.path, { ...item, path, mtimeMs }]] : []
    }),
  )
  return new Map(found.flat())
}

/** The same picture may have come from two copies. */
export function withMoved({ items, index }: PaneMedia, moved: Moved): PaneMedia {
  const present = items.map((item) => moved.get(item.path) ?? item)
  return mergeMedia(mergeMedia(undefined, present), present.slice(index, index + 1))
}
