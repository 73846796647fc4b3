import type { FailedAnswer } from '#main/programs/one-shot'
import type { PlanEffort } from '#shared/assistant'

export interface AgentRunRequest {
  engine: 'claude' | 'codex'
  task: string
  /** Also holds the run's temporary files. */
  cwd: string
  /** Empty for the program's own default. */
  model: string
  effort: PlanEffort | ''
  /** Where the run finds the application's tools. The address carries its token. */
  mcpUrl: string
  maxTurns: number
  /** What the network guard gives for the program. */
  env: Record<string, string>
  /** In the order of the program's output. */
  onEvent(step: AgentRunStep): void
}

/** A sentence of the agent, or a call of one of the application's tools in words for the user. */
export interface AgentRunStep {
  kind: 'text' | 'tool'
  text: string
  /** The short name of the tool. */
  tool?: string
  paneId?: string
  workspaceId?: string
  /** The start of the task that went to the pane. */
  prompt?: string
}

export interface AgentRunResult extends Pick<FailedAnswer, 'failure' | 'resetsAt'> {
  ok: boolean
  summary: string
  toolCalls: number
  error?: string
}

/** Agent programs that work on a task with the application's tools, one at a time. */
export interface AgentRuns {
  /** Ends a run that is still under way. Never rejects for an ordinary failure. */
  run(request: AgentRunRequest): Promise<AgentRunResult>
  abort(): void
  busy(): boolean
}
