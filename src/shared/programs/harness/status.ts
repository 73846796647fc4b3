import type { ProgramWith } from './caps.ts'

export type AgentStatus = 'working' | 'waiting' | 'idle'

/** The event of a pane that waits for the user before its program starts. Its end, `idle`, leaves the pane without a status. */
export const START_QUESTION = 'StartQuestion'

/** A finished answer. */
export interface AgentCompletion {
  /** names the answer within its pane and program */
  id: string
  text: string
  agent: AgentProvider
  /** read from the screen when it fell quiet */
  heuristic?: true
}

/** A program that reports its answers, or any other whose screen is read. */
export type AgentProvider = ProgramWith<'completion', 'native'> | 'generic'

/** The one status of a pane, and what set it. */
export interface AgentStatusEvent {
  paneId: string
  status: AgentStatus
  event: string
  ts: number
  /** why the last turn has failed: the pane waits for the human, or its program is gone */
  error?: string
  completion?: AgentCompletion
}

/** An agent asks the human a question with choices. */
export interface AgentQuestion {
  paneId: string
  id: string
  text: string
}
