// Goals that the application itself pursues on a page: a fast model picks each action, an agent program checks the end.

export interface BrowserRunRequest {
  goal: string
  /** Short commands; without them the helper makes a plan when one is needed. */
  steps?: string[]
  /** What to fill in, by the field's label. */
  inputs?: Record<string, string>
  /** Stands on the page when the goal is reached. */
  expectedText?: string
  /** A part of the address when the goal is reached; `*` stands for anything. */
  expectedUrl?: string
  /** Where the run may act; everywhere without them. */
  allowedOrigins?: string[]
  maxSteps?: number
  timeoutMs?: number
}

export interface BrowserRunEvent {
  at: number
  kind: 'observe' | 'decision' | 'action' | 'verify' | 'handoff'
  message: string
  latencyMs?: number
  confidence?: number
}

/** A sentence read on a page. */
export interface BrowserRunEvidence {
  observation: string
  quote: string
  url: string
}

export interface BrowserRunRecord {
  id: string
  paneId: string
  /** The tab in which the run started. */
  tabId: string
  /** The tab in which the run went on after an action had opened a new one. */
  activeTabId?: string
  /** "user", or the agent pane that asked. */
  owner: string
  goal: string
  /** `needs_agent`: somebody has to look; the message says why. */
  state: 'running' | 'completed' | 'needs_agent' | 'cancelled' | 'interrupted'
  startedAt: number
  endedAt?: number
  /** Actions done. */
  steps: number
  modelCalls: number
  plannerCalls?: number
  plannerMs?: number
  inputTokens: number
  outputTokens: number
  model?: string
  message: string
  answer?: string
  evidence?: BrowserRunEvidence[]
  events: BrowserRunEvent[]
}

export const RUN_PROVIDERS = ['local', 'typesafe', 'openrouter'] as const
export type RunProvider = (typeof RUN_PROVIDERS)[number]

export interface BrowserRunConfig {
  provider: RunProvider
  model: string
  /** The address of a model server on this computer; empty for none. */
  localUrl: string
  /** A less certain decision goes to the helper. */
  minConfidence: number
  /** The agent program that plans, helps and checks. */
  planner: 'codex' | 'claude'
  hasKey: boolean
}

/** What a page changes of the settings. A key that is absent stays; a blank one is removed. */
export type BrowserRunConfigInput = Partial<Omit<BrowserRunConfig, 'hasKey'>> & { apiKey?: string }

/** The model on this computer: the maker's own, or a server that the user has named. */
export interface LocalModelState {
  state: 'missing' | 'installing' | 'installed' | 'starting' | 'ready' | 'error'
  message: string
  /** The application can put the maker's own in place. */
  canInstall: boolean
}
