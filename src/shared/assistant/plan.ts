import type { ProgramWith } from '#shared/programs/harness'
// A plan of the application's own agent, and the events that tell how it goes on.

export type PlanEffort = 'low' | 'medium' | 'high' | 'xhigh' | 'max'

/** "custom" only comes out of the user's own words for programs; no checked plan holds it. */
export type PlanAgent = ProgramWith<'ownKind'> | 'shell' | 'files' | 'custom'

export interface PaneSpec {
  agent: PlanAgent
  model?: string
  effort?: PlanEffort
  title?: string
}

/** A pane is named by its id, or as "$last" or "$1" to "$99" when this plan made it; its workspace as "$ws". */
export type PlanAction =
  | { kind: 'createWorkspace'; name: string; root?: string; panes: PaneSpec[] }
  | ({ kind: 'createPane'; workspaceId: string; background: boolean } & PaneSpec)
  | { kind: 'sendPrompt'; pane: string; text: string }
  | { kind: 'setActiveWorkspace'; workspaceId: string }
  | { kind: 'showPane'; pane: string }
  | { kind: 'renamePane'; pane: string; title: string }
  | { kind: 'closePane'; pane: string; destructive: true }
  | { kind: 'report'; text: string }

export interface AgentPlan {
  planId: string
  /** "router": understood by the command grammar; "brain": thought out by an agent program. */
  source: 'router' | 'brain'
  confidence: number
  summary: string
  actions: PlanAction[]
  needsConfirm: boolean
  /** An agent program works on the whole task; the plan has no actions, its events tell what happens. */
  mode?: 'agent'
}

export interface AgentRunEvent {
  planId: string
  phase: 'start' | 'step' | 'done' | 'error'
  step: number
  /** The number of actions of a plan; 0 for an agent run. */
  total: number
  text: string
  workspaceId?: string
  paneId?: string
  /** The start of the task that went to the pane. */
  prompt?: string
  /** The short name of the application's tool that the agent called. */
  tool?: string
  /** A line addressed to the user. */
  say?: boolean
}

/** The plan id of a line that the agent says while none of its runs is under way. */
export const SAY_PLAN_ID = 'yelt-say'

/** So long a plan waits for the user. */
export const CONFIRM_TTL_MS = 120_000

/** The application's tools that send a task into a pane. */
export const PROMPT_TOOLS: readonly string[] = ['pane_send', 'task_assign']

export type AgentErrorCode = 'invalid' | 'rate-limit' | 'unparsed' | 'no-cli' | 'internal'

export interface AgentRefusal {
  error: string
  code: AgentErrorCode
}

export type AgentAnswer = { plan: AgentPlan } | AgentRefusal

export interface AgentCommand {
  text: string
  source?: 'text' | 'voice' | 'control'
  contextWorkspaceId?: string
  /** The dock's chat in which it was given. */
  chatId?: string
  /** What was said in that chat before it. */
  before?: string
}

/** The last command of a window, for a page that has not heard what became of it. */
export interface AgentCommandUnderWay extends Pick<AgentCommand, 'source' | 'chatId'> {
  givenAt: number
  /** Missing while it is still thought about. */
  answer?: AgentAnswer
  /** Whether its plan waits for the user, is being carried out, or how that ended. */
  state?: 'waits' | 'works' | AgentOutcome
}

/** A plan or an agent run that has ended. */
export interface AgentOutcome {
  planId: string
  ok: boolean
  /** The panes that the plan created. */
  panes: string[]
  /** The workspace that the plan created. */
  workspaceId?: string
  report: string[]
  error?: string
  finishedAt: number
}

export interface OwnAgentStatus {
  engine: ProgramWith<'oneShot'>
  mode: 'auto' | 'plan' | 'agent'
  agentRunning: boolean
  pending: { planId: string; summary: string; actions: number }[]
  recent: AgentOutcome[]
  /** How many more commands this minute takes. */
  rateLeft: number
}
