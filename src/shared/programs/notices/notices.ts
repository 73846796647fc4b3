/** "idle": a finished turn of a pane, which can be answered; "exit": a process that ended. */
export type NoticeReason = 'idle' | 'exit' | 'waiting' | 'permission' | 'question' | 'error' | 'done'

/** One card of the notice window. */
export interface FinishNotice {
  id: string
  /** The pane that the card leads to; empty for a notice of no pane. */
  paneId: string
  title: string
  workspace: string
  text: string
  reason: NoticeReason
  /** Stays until the user does something about it. */
  sticky: boolean
  /** Milliseconds; its time to be seen counts from here. */
  ts: number
  /** Shown whatever the user does, also in do-not-disturb. */
  force?: boolean
  /** Where the card of a chat leads. */
  target?: NoticeTarget
}

/** It tells what became of a text of the user's, which stands nowhere else: only he himself takes it away. */
export const holdsText = ({ force, sticky }: FinishNotice): boolean => force === true && sticky

/** What a clicked notice of a chat or a routine leads to. */
export interface NoticeTarget {
  kind: 'chat' | 'routine'
  id: string
  agentId?: string
  workspaceId?: string
}

/** What the main window plays when the user is called. */
export interface NoticeSound {
  /** A built-in sound, or one of the user's. */
  choice: string
  volume: number
}
