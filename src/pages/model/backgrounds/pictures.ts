import { useSyncExternalStore } from 'react'

/** Data URLs by picture id; without a value while loading and after a failure, which is not tried again. */
type Cache = Map<string, string | undefined>

const pictures: Cache = new Map()
const thumbs: Cache = new Map()
const listeners = new Set<() => void>()
let version = 0
let wired = false

function changed(): void {
  version++
  for (const listener of [...listeners]) listener()
}

function load(cache: Cache, id: string, ask: (id: string) => Promise<string | null>): void {
  if (cache.has(id)) return
  cache.set(id, undefined)
  ask(id)
    // A picture that can't be read shows as none.
    .catch(() => null)
    .then((url) => {
      // Emptied meanwhile: what was asked for then may be another picture by now.
      if (!cache.has(id)) return
      cache.set(id, url ?? undefined)
      changed()
    })
}

export const loadCustomBackground = (id: string): void => load(pictures, id, yelto.backgroundsData)
export const loadBackgroundThumb = (id: string): void => load(thumbs, id, yelto.backgroundsThumb)

export const customPicture = (id: string): string | undefined => pictures.get(id)
export const backgroundThumb = (id: string): string | undefined => thumbs.get(id)

export function forgetCustomBackground(id: string): void {
  pictures.delete(id)
  thumbs.delete(id)
  changed()
}

export function subscribeBackgrounds(listener: () => void): () => void {
  if (!wired) {
    wired = true
    yelto.onBackgroundsChanged(() => {
      pictures.clear()
      thumbs.clear()
      changed()
    })
  }
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export const getVersion = (): number => version

/** Changes whenever a picture arrived or may be another one. */
export const useBackgroundsVersion = (): number => useSyncExternalStore(subscribeBackgrounds, getVersion)
