import type { SessionRow } from '#pages/model/records'
import type { SavedState, StoredState } from '#shared/state'

/** What the store uses of the page's object. An older main process may lack any of it. */
export interface WorkspaceBridge {
  loadState?(): Promise<StoredState>
  saveState?(state: SavedState): void
  markPaneFresh?(paneId: string): void
  ptyKill?(paneId: string): void
  scrollbackDelete?(paneId: string): void
  browserDetach?(paneId: string): void
  browserClosePane?(paneId: string): void
  sessionList?(root: string): Promise<{ sessions?: SessionRow[] }>
  popoutWorkspace?(workspaceId: string): Promise<unknown>
  statsRecord?(name: string, payload?: Record<string, unknown>): void
}

let replaced: WorkspaceBridge | undefined

/** Gives this page's store another bridge, as a test does that plays the main process. */
export function replaceBridge(bridge: WorkspaceBridge | undefined): void {
  replaced = bridge
}

export const bridge = (): WorkspaceBridge => replaced ?? (globalThis as { yelto?: WorkspaceBridge }).yelto ?? {}

/** Notes a step of the user for the local statistics; nobody waits for it. */
export function record(event: string, payload?: Record<string, unknown>): void {
  bridge().statsRecord?.(event, payload)
}
