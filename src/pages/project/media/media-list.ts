import { fileKey, pathToFileUrl } from '#pages/kit/links'
import { clamp, LOCAL_FILES } from '#shared/base'
import type { MediaItem, PaneMedia } from '#shared/window/state'

/** The list is saved with the workspace, and each item is a thumbnail. */
const MEDIA_MAX_ITEMS = 200

/** The address from which the page loads a file; one that was written again gets another. */
export function mediaSrc(path: string, mtimeMs?: number): string {
  const address = pathToFileUrl(path).replace('file://', LOCAL_FILES)
  return mtimeMs ? `${address}?v=${Math.round(mtimeMs)}` : address
}

const listOf = (items: MediaItem[], index: number): PaneMedia => ({
  items,
  index: clamp(Math.trunc(index) || 0, 0, Math.max(0, items.length - 1)),
})

/** The stored list, with an index that can be trusted. */
export const readMedia = (stored: PaneMedia | undefined): PaneMedia => listOf(stored?.items ?? [], stored?.index ?? 0)

/** A file that comes again keeps its place. The first of the incoming ones becomes the shown one. */
export function mergeMedia(prev: PaneMedia | undefined, incoming: readonly MediaItem[]) {
  const present = readMedia(prev)
  const items = [...present.items]
  let first: number | undefined
  for (const item of incoming) {
    const found = items.findIndex(({ path }) => fileKey(path) === fileKey(item.path))
    const place = found < 0 ? items.length : found
    items[place] = { ...items[place], ...item }
    first ??= place
  }
  const dropped = Math.max(0, items.length - MEDIA_MAX_ITEMS)
  return listOf(items.slice(dropped), (first ?? present.index) - dropped)
}

/** Past one end the other one follows. */
export const selectMedia = ({ items }: PaneMedia, position: number): PaneMedia =>
  listOf(items, (position + items.length) % items.length)

export const removeMedia = ({ items, index }: PaneMedia, position: number): PaneMedia =>
  listOf(
    items.filter((_, place) => place !== position),
    position < index ? index - 1 : index,
  )
