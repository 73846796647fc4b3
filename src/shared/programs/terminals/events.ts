/** A batch of a pane's output, or a text that the application wrote into the pane. */
export interface PtyDataEvent {
  paneId: string
  data: string
  /** Only on process output: all characters sent so far, this batch included. A page acknowledges it. */
  seq?: number
}

/** How a pane's program ended. */
export interface ProgramEnd {
  /** 1 for a spawn that failed or was refused; after a signal 128 plus its number, as in a shell */
  exitCode: number
  /** the signal that ended it, such as "SIGKILL" */
  signal?: string
  /** It never began: why, for the user. */
  refusal?: string
  /** It never began: this agent program is not installed. */
  missing?: string
}

export interface PtyExitEvent extends ProgramEnd {
  paneId: string
  /** The process was lost with the terminal daemon. */
  interrupted?: true
  /** The application ended it: the user closes or restarts the pane. */
  asked?: true
}

/** A pane prints; sent at most twice a second. */
export interface PtyActivityEvent {
  paneId: string
  ts: number
}

/** The choices with which the pane's running program was launched. */
export interface PaneLaunch {
  agent: string
  model?: string
  effort?: string
  permissionMode?: string
  accountId?: string
}

/** Everything a window needs to show a running pane exactly as it stands. */
export interface PtySnapshot {
  /** Size tag, history and screen, then the terminal modes. */
  data: string
  cols: number
  rows: number
  /** The last batch that `data` contains; later ones are drawn after it. 0 when there was none. */
  seq: number
  /** Absent when the program was started by an earlier run of the application. */
  launch?: PaneLaunch
}

export interface PaneNotes {
  paneId: string
  notes: readonly string[]
}
