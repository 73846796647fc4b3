import { ask } from './process.ts'
import { respawnPane } from './registries.ts'

/** Restarts the pane's program in whichever window shows it, or where none does; false when it does not start anew. */
export async function restartPane(paneId: string, options?: Parameters<typeof respawnPane>[1]): Promise<boolean> {
  return respawnPane(paneId, options) || ((await ask(yelto.paneRelaunch(paneId))) ?? false)
}

/**
 * Follows the panes that were changed where no window could restart them. What was changed is known here by now: it was
 * saved before.
 */
export const initRestarts = (): (() => void) => yelto.onPaneRestart((paneId) => void respawnPane(paneId)) ?? (() => {})
