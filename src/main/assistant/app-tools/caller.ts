/** Whose call it is: a teammate agent's chat, or a run of the application's own agent. */
export interface Caller {
  agentId?: string
  /** Apart for each session. */
  scope: string
  /** Its access has ended: the user has stopped it, say. */
  isOver(): boolean
}
