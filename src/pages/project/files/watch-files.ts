import { useShownFiles } from '#pages/model/files'
import type { FsChange } from '#shared/project/files'
import { useFiles } from './documents.ts'

/** A workspace's root may be written with a slash at its end; the main process names it without. */
const plain = (root: string): string => root.replace(/[\\/]+/g, '/').replace(/\/$/, '')

/**
 * Shown documents are looked at after every change: one opened through a link, or whose folder was moved, is not
 * among the paths under its own name. The others catch up when they are shown again.
 */
function followShown(): void {
  const { docs, follow } = useFiles.getState()
  const shown = new Set(Object.values(useShownFiles.getState()).map(({ path }) => path))
  for (const path of shown) if (docs[path]) void follow(path)
}

/** Calls `refresh` and brings the documents up to date whenever something changes below `root`; returns the end of that. */
export function watchFiles(root: string, refresh: () => void): () => void {
  let watching = true
  const changed = () => {
    if (!watching) return
    refresh()
    followShown()
  }
  const unsubscribe = yelto.onFsChanged((change: FsChange) => plain(change.root) === plain(root) && changed())
  // What changed before the watch was in place is in no event. A root that cannot be watched is still shown.
  void yelto.fsWatch(root).then(changed, followShown)
  return () => {
    watching = false
    unsubscribe?.()
    // The call fails only for a root that was never watched.
    yelto.fsUnwatch(root).catch(() => {})
  }
}
