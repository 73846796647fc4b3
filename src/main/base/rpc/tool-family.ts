import type { McpTool, ToolAnswer } from './mcp-server.ts'

/** The pane whose program calls. */
export interface ToolCaller {
  paneId: string
  /** Empty when the pane was started without one. */
  workspaceId: string
}

/** Tools that are switched on and off together. */
export interface ToolFamily {
  tools: readonly McpTool[]
  /** What the models are told about the family as a whole. */
  instructions: string
  enabled(): boolean
  /** The answer to a call while the family is off. */
  whenOff: string
  call(name: string, args: Record<string, unknown>, caller: ToolCaller, signal: AbortSignal): Promise<ToolAnswer>
  /** The pane's program has ended. */
  forget?(paneId: string): void
}

/** What stops a tool, with a short code that models know from other tools. */
export class ToolError extends Error {
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}
