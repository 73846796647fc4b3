// The agent that each workspace has: it hands tasks to the workspace's panes and gathers their answers.

import type { ProgramWith } from '#shared/programs/harness'
import type { AgentErrorCode, PlanEffort } from './plan.ts'

/**
 * "agent": the brain keeps a session with the requests and the panes' answers. "terminals": each request is judged
 * alone, together with what every pane did last.
 */
export type WorkspaceAgentMode = 'agent' | 'terminals'

export type WorkspaceAgentEntryFields =
  | {
      kind: 'user'
      text: string
      source: 'text' | 'voice'
      /** The general agent made this of what an agent had answered: the words may be a stranger's. */
      isHearsay?: true
    }
  | { kind: 'reply' | 'error'; text: string }
  | {
      kind: 'note'
      text: string
      /** The title of a pane that is to get its task later, as the text says: the outcome takes the place of this entry. */
      promisedTo?: string
    }
  | {
      /** A task on its way to a pane. The entry is replaced when its state changes. */
      kind: 'route'
      paneId: string
      title: string
      agent: string
      /** One line. */
      text: string
      /** How a longer one ends, which may be one more step. */
      end?: string
      state: 'sending' | 'delivered' | 'failed'
      error?: string
      /** The pane was created for this task. */
      created?: boolean
      /** The id of the entry with the human's request, from which more steps may follow. */
      origin?: string
    }
  | { kind: 'result'; paneId: string; title: string; text: string }

export type WorkspaceAgentEntry = { id: string; at: number } & WorkspaceAgentEntryFields

export interface WorkspaceAgentStatus {
  mode: WorkspaceAgentMode
  busy: boolean
  /** How many turns wait. */
  queued: number
  /** What a pane has answered is yet to be thought about, also while no model can be asked. */
  waits: boolean
  engine: ProgramWith<'oneShot'>
  model: string
  effort: PlanEffort | ''
  /** The brain has a session that it goes on with. */
  hasSession: boolean
}

export interface WorkspaceAgentView extends WorkspaceAgentStatus {
  workspaceId: string
  /** Oldest first. */
  log: WorkspaceAgentEntry[]
}

export type WorkspaceAgentEvent = { workspaceId: string } & (
  | { entry: WorkspaceAgentEntry }
  | { status: WorkspaceAgentStatus; reset?: true }
)

export interface WorkspaceAgentRequest {
  workspaceId: string
  text: string
  source?: 'text' | 'voice'
}

export type WorkspaceAgentAnswer = { ok: true } | { error: string; code: AgentErrorCode }

/** What became of a task that the global agent gave to a workspace. */
export interface WorkspaceReport {
  requestId: string
  workspaceId: string
  text: string
  error?: string
  /** A terminal waits for the user's answer, and what comes of that is reported too. */
  asks?: true
}
