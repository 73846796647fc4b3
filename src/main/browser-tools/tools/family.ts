import type { McpTool, ToolAnswer } from '#main/rpc'
import type { PaneMcpToken } from '../access/tokens.ts'

/** Tools that are switched on and off together. */
export interface ToolFamily {
  tools: readonly McpTool[]
  /** What the models are told about the family as a whole. */
  instructions: string
  enabled(): boolean
  /** The answer to a call while the family is off. */
  whenOff: string
  call(name: string, args: Record<string, unknown>, caller: PaneMcpToken, signal: AbortSignal): Promise<ToolAnswer>
}

/** What stops a tool, with a short code that models know from other tools. */
export class ToolError extends Error {
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

/** As the model reads it. What to do next stands in the message; only a human at work leaves nothing to do but wait. */
export function failureText(error: unknown): string {
  const { code, message } = error as { code?: unknown; message?: unknown }
  const known = typeof code === 'string' && code ? code : 'internal'
  const next = known === 'human_took_over' ? '. Потом сделай browser_snapshot: он мог многое изменить' : ''
  return `Ошибка ${known}: ${typeof message === 'string' ? message : String(error)}${next}`
}
