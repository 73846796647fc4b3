/** Whose call it is: a teammate agent's chat, or a run of the application's own agent. */
export interface Caller {
  agentId?: string
  /** The teammate's chat. */
  chatId?: string
  /** Apart for each session. */
  scope: string
  /** Aborted when its access ends: the user has stopped it, say. */
  signal: AbortSignal
}
