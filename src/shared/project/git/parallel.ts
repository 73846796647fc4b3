export type ReleasePhase = 'queued' | 'sync' | 'conflict' | 'deploy' | 'blocked' | 'failed' | 'released'

/** Where the work of a pane stands that has its own copy of the project, or takes part in the release queue. */
export interface ParallelPaneView {
  paneId: string
  inCopy: boolean
  copyPath?: string
  mainPath?: string
  phase?: ReleasePhase
  /** when the phase began */
  at?: number
  note?: string
  /** the pane's place in the queue, from 1 */
  position?: number
  lastReleaseAt?: number
}
