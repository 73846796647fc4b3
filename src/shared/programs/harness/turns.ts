import type { ProgramWith } from './caps.ts'

/** What an agent is told whose turn was cut off. */
export const RESUME_TEXT = 'Продолжай'

export type TurnAgent = ProgramWith<'turnResume'>

/** An interrupted turn about which the user is asked. */
export interface TurnOffer {
  paneId: string
  agent: TurnAgent
  /** when the agent was last seen at work */
  at: number
}
