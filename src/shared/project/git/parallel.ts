export type ReleasePhase = 'queued' | 'sync' | 'conflict' | 'deploy' | 'blocked' | 'failed' | 'released'

/** For the user, when others wait for this agent's release: it may have forgotten to end it, or was stopped amid it. */
export const howToFreeQueue = (agent: string): string =>
  `Если ${agent} уже закончил или остановился, напишите ему: «Освободи очередь выпуска».`

/** Why an agent works in the folder of its project, and not in a copy of its own. */
export interface NoCopy {
  reason: string
  /** It was to have one. Otherwise there can be none for this project or conversation. */
  failed: boolean
}

/** Where the work of a pane stands that has its own copy of the project, or takes part in the release queue. */
export interface ParallelPaneView {
  paneId: string
  inCopy: boolean
  copyPath?: string
  mainPath?: string
  /** what the user should know of how the copy began */
  beginning?: string
  noCopy?: NoCopy
  /** the title of a pane that is closed, and whose copy is still there */
  closed?: string
  phase?: ReleasePhase
  /** when the phase began */
  at?: number
  note?: string
  /** the pane's place in the queue, from 1 */
  position?: number
  lastReleaseAt?: number
}

/** What of a pane's work is in its copy alone. */
export interface UnreleasedWork {
  paneId: string
  /** Nothing when git did not tell in time. */
  amount?: { files: number; commits: number }
}

/** Where work that was begun in some folder goes on. Both are empty when there is no such place. */
export interface PlaceToGoOn {
  folder: string
  /** The project's own folder that this one stands for; empty when it was moved. */
  project: string
}
