import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { respawnPane } from './registries.ts'

/** A window of its own gets the main window's changes within this time. */
const CHANGE_MS = 2000

/** Starts the pane's program anew once this window knows what was changed about the pane. */
function restartChanged(paneId: string): void {
  const pane = () => findPane(useStore.getState().workspaces, paneId)?.pane
  const known = pane()
  const restart = () => {
    end()
    clearTimeout(timer)
    respawnPane(paneId)
  }
  const end = useStore.subscribe(() => pane() !== known && restart())
  const timer = setTimeout(restart, CHANGE_MS)
}

/** Follows the panes whose options were changed where no window could restart them. */
export const initRestarts = (): (() => void) => yelto.onPaneRestart(restartChanged) ?? (() => {})
