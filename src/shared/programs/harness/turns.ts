import type { ProgramWith } from './caps.ts'

export type TurnAgent = ProgramWith<'turnResume'>

/** An interrupted turn about which the user is asked. */
export interface TurnOffer {
  paneId: string
  agent: TurnAgent
  /** when the agent was last seen at work */
  at: number
}
