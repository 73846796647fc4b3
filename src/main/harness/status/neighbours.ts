import type { HarnessId } from '#shared/harness'
import type { NetFailureKind } from '../screens/net-failure.ts'
import type { AgentStatus } from './types.ts'

/** Who listens to turns and their ends. A group that isn't given is taken from `noListeners`. */
export interface AgentListeners {
  autoContinue: {
    prompted(paneId: string): void
    completed(paneId: string): void
    /**
     * Offers a failed turn; true when it will be continued. `abandon` runs if that is given up later. Without a kind
     * it is told by the text.
     */
    failure(paneId: string, text: string, kind?: NetFailureKind, abandon?: () => void): boolean
    forget(paneId: string): void
  }
  turnResume: {
    status(paneId: string, status: AgentStatus, agent: HarnessId): void
    exited(paneId: string): void
    /** The process was killed with the terminal daemon. */
    interrupted(paneId: string): void
  }
  delivery: {
    /** The program in the pane is up and can take a prompt. */
    noteAgentEvent(paneId: string): void
    forget(paneId: string): void
  }
  sleeper: {
    /** Claude Code's hooks report from the pane, so that its status can be relied on. */
    noteClaudeHooks(paneId: string): void
    forgetClaudeHooks(paneId: string): void
  }
  limits: {
    /** The pane went on or ended its turn: it waits for no reset any more. */
    cancelWait(paneId: string): void
    /** The human, or the agent by itself, goes on: a continuation after a limit is dropped. */
    dropContinuation(paneId: string): void
    reportClaudeLimit(paneId: string, error: string, text: string, transcriptPath: string): void
    report(paneId: string, notice: { kind: 'unknown'; source: 'hook'; text?: string }): void
    /** A turn of Codex ended: its limits stand in its session file. */
    readCodexReport(paneId: string): void
  }
  workspaceAgents: {
    onCompletion(paneId: string, text: string, endedAt: number, startedAt?: number): void
    onTurnEnded(paneId: string, endedAt: number, reason?: string): void
    onPaneIdle(paneId: string, stillIdle: () => boolean): void
  }
}

const nothing = () => {}

export const noListeners: AgentListeners = {
  autoContinue: { prompted: nothing, completed: nothing, failure: () => false, forget: nothing },
  turnResume: { status: nothing, exited: nothing, interrupted: nothing },
  delivery: { noteAgentEvent: nothing, forget: nothing },
  sleeper: { noteClaudeHooks: nothing, forgetClaudeHooks: nothing },
  limits: {
    cancelWait: nothing,
    dropContinuation: nothing,
    reportClaudeLimit: nothing,
    report: nothing,
    readCodexReport: nothing,
  },
  workspaceAgents: { onCompletion: nothing, onTurnEnded: nothing, onPaneIdle: nothing },
}
