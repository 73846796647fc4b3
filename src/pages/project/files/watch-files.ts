import { useShownFiles, watchFolder } from '#pages/model/files'
import { useFiles } from './documents.ts'

/**
 * Shown documents are looked at after every change: one opened through a link, or whose folder was moved, is not
 * among the paths under its own name. The others catch up when they are shown again.
 */
export function followShown(): void {
  const { docs, follow } = useFiles.getState()
  const shown = new Set(Object.values(useShownFiles.getState()).map(({ path }) => path))
  for (const path of shown) if (docs[path]) void follow(path)
}

/** Calls `refresh` and brings the documents up to date whenever something changes below `root`; returns the end of that. */
export const watchFiles = (root: string, refresh: () => void): (() => void) =>
  watchFolder(root, () => {
    refresh()
    followShown()
  })
