import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DesktopWindow, Dialogs } from '#desktop'
import type { Result } from '#shared/base'
import { dataUrl, extensionOf, mimeFromExt } from '#shared/platform'
import type { BackgroundItem } from '#shared/project/media'
import { createMediaLibrary, type LibraryKind } from './media-library.ts'
import { encodePicture, pictureSize } from './picture-encoding.ts'

const BACKGROUNDS: LibraryKind = {
  idPrefix: 'b',
  extensions: ['png', 'jpg', 'jpeg', 'webp', 'avif'],
  maxMiB: 24,
  dialogTitle: 'Выберите картинку для фона',
  filterName: 'Изображения',
  fallbackName: 'Фон',
}

/** Sizes of what a page gets: the longest side in pixels, and about how long its data URL may be. */
const FULL = { maxSide: 2560, budget: 2.5 * 1024 * 1024 }
const THUMB = { maxSide: 320, budget: 120 * 1024 }

/** Enough to go back and forth between workspaces; each may be some megabytes long. */
const CACHE_LIMIT = 6

/** The user's own workspace backgrounds, reduced before a page sees them. */
export function createBackgrounds({ folder, dialogs }: { folder: string; dialogs: Dialogs }) {
  const library = createMediaLibrary<{ w?: number; h?: number }>(join(folder, 'backgrounds'), BACKGROUNDS, dialogs)
  /** An LRU cache of data URLs: the most recently used is last. */
  const cache = new Map<string, string>()

  const remember = (key: string, url: string) => {
    cache.delete(key)
    cache.set(key, url)
    for (const oldest of cache.keys()) {
      if (cache.size <= CACHE_LIMIT) break
      cache.delete(oldest)
    }
    return url
  }

  const readScaled = async (id: string, limits: typeof FULL, key: string): Promise<string | null> => {
    const cached = cache.get(key)
    if (cached) return remember(key, cached)
    try {
      const path = await library.find(id)
      if (!path) return null
      const bytes = await readFile(path)
      const picture = await encodePicture(bytes, limits.maxSide, limits.budget).catch(() => undefined)
      if (picture) return remember(key, dataUrl(picture.mime, picture.bytes))
      // The page may know a format that the decoder doesn't.
      return bytes.length > library.maxBytes ? null : remember(key, dataUrl(mimeFromExt(extensionOf(path)), bytes))
    } catch {
      return null // its file is gone: the page shows no background
    }
  }

  const thumbKey = (id: string) => `${id}@thumb`

  return {
    listBackgrounds: library.list,

    async importBackground(parent?: DesktopWindow): Promise<Result<{ background: BackgroundItem }> | null> {
      const result = await library.add(pictureSize, parent)
      return result?.ok ? { ok: true, background: result.item } : result
    },

    readBackgroundData: (id: string) => readScaled(id, FULL, id),
    readBackgroundThumb: (id: string) => readScaled(id, THUMB, thumbKey(id)),

    async deleteBackground(id: string): Promise<void> {
      cache.delete(id)
      cache.delete(thumbKey(id))
      await library.remove(id)
    },
  }
}
