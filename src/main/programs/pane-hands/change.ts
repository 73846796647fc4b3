import { setTimeout as pause } from 'node:timers/promises'
import { objectOrEmpty } from '#shared/base'

const POLL_MS = 100
/** Agent programs take some seconds to end. */
const EXIT_POLLS = 80

export interface RelaunchDeps {
  has(paneId: string): boolean
  kill(paneId: string): void
  /** Some window draws the pane. */
  isWatched(paneId: string): boolean
  /** Has the windows that draw the pane start its program anew; false when none could be told. */
  restartShown(paneId: string): boolean
  /** Runs a command of the main window. */
  inPage(command: string, payload: object): Promise<unknown>
}

export interface PaneChange {
  paneId: string
  [option: string]: unknown
}

/** Changes panes in the main window and has them start anew, also those that no window shows. */
export function createRelaunch({ has, kill, isWatched, restartShown, inPage }: RelaunchDeps) {
  /** False when the pane's program does not end. */
  async function relaunch(paneId: string): Promise<boolean> {
    if (has(paneId)) {
      if (isWatched(paneId)) return restartShown(paneId)
      kill(paneId)
      for (let poll = 0; poll < EXIT_POLLS && has(paneId); poll++) await pause(POLL_MS)
      if (has(paneId)) return false
    }
    await inPage('ensurePane', { paneId })
    return true
  }

  /** Answers whether the pane's program was started anew. */
  return async function changePane(
    command: 'setPaneOpts' | 'switchPaneAgent' | 'respawnPane',
    change: PaneChange,
  ): Promise<boolean> {
    const { restarted, respawned } = objectOrEmpty(await inPage(command, change))
    return restarted === true || respawned === true || relaunch(change.paneId)
  }
}

export type ChangePane = ReturnType<typeof createRelaunch>
