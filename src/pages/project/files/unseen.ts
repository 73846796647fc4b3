import { useShownFiles } from '#pages/model/files'
import { useFiles } from './documents.ts'

/** The user may come back to what he has just left: that is there at once. */
const KEPT = 5

/** Documents that no pane shows any more leave the page, except the last ones and those with an edit. */
export function dropUnseen(): () => void {
  let left: readonly string[] = []
  return useShownFiles.subscribe((all, before) => {
    const shown = new Set(Object.values(all).map(({ path }) => path))
    const once = new Set([...Object.values(before).map(({ path }) => path), ...left])
    left = [...once].filter((path) => !shown.has(path)).slice(0, KEPT)
    useFiles.getState().keepOnly(new Set([...shown, ...left]))
  })
}
