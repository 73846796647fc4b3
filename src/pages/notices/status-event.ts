import type { HarnessId } from '#shared/harness'

/** What the main process tells of an agent's state, as far as notices and use marks read it. */
export interface StatusEvent {
  paneId: string
  status: 'working' | 'waiting' | 'idle'
  event?: string
  ts?: number
  completion?: Completion
}

/** A finished answer. */
export interface Completion {
  id: string
  text: string
  agent: Extract<HarnessId, 'claude' | 'codex' | 'opencode' | 'generic'>
  /** Read from the screen when it fell quiet. */
  heuristic?: boolean
}
