import { watchFolder } from '#pages/model/files'
import { useChanges } from './store.ts'

/** A list that is younger is not read again for being shown. */
export const FRESH_MS = 5000
/** Files are written in bursts. */
export const AFTER_EDIT_MS = 700
/** Reading a large repository takes seconds: between two reads it rests this many times as long. */
const REST = 4

/** Keeps the list of a folder's changes current, whoever makes them. `places`: the checkout and its git folder. */
export function followChanges(root: string, places: readonly string[]): () => void {
  let pause = AFTER_EDIT_MS
  let due = Infinity
  let timer: ReturnType<typeof setTimeout> | undefined

  async function read() {
    due = Infinity
    const begun = Date.now()
    await useChanges.getState().refresh(root)
    pause = Math.max(AFTER_EDIT_MS, REST * (Date.now() - begun))
  }

  function readAfter(ms: number) {
    if (Date.now() + ms >= due) return
    due = Date.now() + ms
    clearTimeout(timer)
    timer = setTimeout(read, ms)
  }

  const ends = places.map((place) => {
    let isWatched = false
    return watchFolder(place, () => {
      const age = Date.now() - (useChanges.getState().byRoot[root]?.ts ?? 0)
      // The first call says that it is watched from now on: what changed before is in no other.
      readAfter(isWatched ? pause : Math.max(pause, FRESH_MS - age))
      isWatched = true
    })
  })
  return () => {
    clearTimeout(timer)
    for (const end of ends) end()
  }
}
