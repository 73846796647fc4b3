import type { FsChange } from '#shared/project/files'

/** A workspace's root may be written with a slash at its end; the main process names it without. */
const plain = (root: string): string => root.replace(/[\\/]+/g, '/').replace(/\/$/, '')

/** Calls `changed` now and whenever something changes below `root`, also where it can't be watched: then only once. */
export function watchFolder(root: string, changed: () => void): () => void {
  let watching = true
  const tell = () => {
    if (watching) changed()
  }
  const unsubscribe = yelto.onFsChanged((change: FsChange) => plain(change.root) === plain(root) && tell())
  // What changed before the watch was in place is in no event.
  void yelto.fsWatch(root).then(tell, tell)
  return () => {
    watching = false
    unsubscribe?.()
    // The call fails only for a root that was never watched.
    yelto.fsUnwatch(root).catch(() => {})
  }
}

const LOOK_MS = 2000

/**
 * For what no watch of a project hears of, such as a file in `out` or in an agent's copy, which lies beside the project:
 * calls `look` from time to time, never before the last one has its answer, until the returned function is called.
 */
export function watchOutside(look: () => Promise<unknown>): () => void {
  let watching = true
  let timer: ReturnType<typeof setTimeout>
  const wait = () => {
    if (watching) timer = setTimeout(() => look().then(wait, wait), LOOK_MS)
  }
  wait()
  return () => {
    watching = false
    clearTimeout(timer)
  }
}
