/** What a page names when it starts a pane's program. */
export interface SpawnOptions {
  paneId: string
  workspaceId: string
  cwd: string
  /** the pane's agent kind: "shell", "claude", "codex", "custom" … */
  agent: string
  /** the command line of a custom pane */
  customCommand?: string
  /** the engine of a custom pane; tells its harness */
  engineId?: string
  model?: string
  effort?: string
  permissionMode?: string
  accountId?: string
  /** the pane reopens its agent session */
  resume?: boolean
  agentSessionId?: string
  /** first start of a pane whose session id was just issued */
  freshSession?: boolean
  conversationId?: string
  /** 0 or missing while the page has not measured the pane */
  cols?: number
  rows?: number
}
