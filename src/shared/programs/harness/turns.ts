export type TurnAgent = 'claude' | 'codex' | 'opencode'

/** An interrupted turn about which the user is asked. */
export interface TurnOffer {
  paneId: string
  agent: TurnAgent
  /** when the agent was last seen at work */
  at: number
}
