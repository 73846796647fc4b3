import type { Clock } from '#main/base/timing'
import { textOnly } from '#shared/base'
import type { AgentStatus, AgentStatusEvent } from '#shared/programs/harness'
import { codexHookStatus } from '../codex-hooks.ts'
import { fullText } from '../transcripts/plain-text.ts'
import type { AgentStatuses } from './statuses.ts'

/** Codex takes the working line off the screen only when its hooks have ended: on a busy machine, seconds later. */
const SCREEN_LAG_MS = 5000

export interface CodexIntakeDeps {
  clock: Clock
  statuses: AgentStatuses
  alive(paneId: string): boolean
  /** The pane's screen shows a question. */
  asks(paneId: string): boolean
  /** The session that the pane shows, which Codex may have cut; empty while it is unknown. */
  sessionRef(paneId: string): string
  /** The pane works in this session. */
  bindSession(paneId: string, sessionId: string): void
  onStatus(paneId: string, status: AgentStatus): void
  onCompletion(record: AgentStatusEvent, text: string): void
}

/** Takes what Codex reports by its hooks and its notify program, and what its screen shows. */
export function createCodexIntake(deps: CodexIntakeDeps) {
  /** when a hook last said that the pane's turn ended or asks */
  const pausedAt = new Map<string, number>()

  function completed(paneId: string, post: Record<string, unknown>) {
    const threadId = textOnly(post.threadId)
    const turnId = textOnly(post.turnId)
    const answer = textOnly(post.text)
    if (threadId === undefined || !turnId || answer === undefined) return
    const ref = deps.sessionRef(paneId).replace(/(?:\.\.\.|…)$/, '')
    // Codex names its conversations in threads of their own, whose ends it reports as well
    if (!threadId.startsWith(ref)) return
    if (ref) deps.bindSession(paneId, threadId)
    const full = fullText(answer)
    const record = deps.statuses.handleAgentCompletion(paneId, 'codex', `${threadId}:${turnId}`, full)
    if (record) deps.onCompletion(record, full)
  }

  return {
    posted(body: unknown): void {
      const post = (typeof body === 'object' && body !== null ? body : {}) as Record<string, unknown>
      const paneId = textOnly(post.paneId)
      if (!paneId || !deps.alive(paneId)) return
      const told = post.type === 'hook' ? codexHookStatus(textOnly(post.event) ?? '') : undefined
      // A tool that ended beside an open question has not answered it.
      const status = told === 'working' && deps.asks(paneId) ? undefined : told
      if (status === 'working') pausedAt.delete(paneId)
      else if (status) pausedAt.set(paneId, deps.clock.now())
      if (status) deps.onStatus(paneId, status)
      if (post.type === 'agent-turn-complete') completed(paneId, post)
    },

    shown(paneId: string, status: AgentStatus): void {
      const since = deps.clock.now() - (pausedAt.get(paneId) ?? Number.NEGATIVE_INFINITY)
      // A turn that really goes on is shown again: its working line never stands still.
      if (status === 'working' && since >= 0 && since < SCREEN_LAG_MS) return
      pausedAt.delete(paneId)
      deps.onStatus(paneId, status)
    },
  }
}
