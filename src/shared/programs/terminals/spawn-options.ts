import type { Pane } from '#shared/window/state'

/** What a pane says of its own program. */
type PaneProgram = Pick<
  Pane,
  | 'customCommand'
  | 'engineId'
  | 'model'
  | 'effort'
  | 'permissionMode'
  | 'accountId'
  | 'agentSessionId'
  | 'conversationId'
>

/** What a page names when it starts a pane's program. */
export interface SpawnOptions extends PaneProgram {
  paneId: string
  workspaceId: string
  cwd: string
  /** the pane's agent kind: "shell", "claude", "codex", "custom" … */
  agent: string
  /** The pane reopens its agent session. The main process knows: it hears of every start. */
  resume?: boolean
  /** The first start of a pane whose session id was just issued; known likewise. */
  freshSession?: boolean
  /** the user himself has the program started once more */
  byUser?: boolean
  /** 0 or missing while the page has not measured the pane */
  cols?: number
  rows?: number
}
