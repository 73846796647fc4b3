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
