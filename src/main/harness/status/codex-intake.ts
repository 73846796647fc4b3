import { codexHookStatus } from '../codex-hooks.ts'
import { fullText } from '../transcripts/plain-text.ts'
import type { AgentStatuses } from './statuses.ts'
import type { AgentStatus, AgentStatusEvent } from './types.ts'

export interface CodexIntakeDeps {
  statuses: AgentStatuses
  alive(paneId: string): boolean
  /** The session that the pane shows, which Codex may have cut; empty while it is unknown. */
  sessionRef(paneId: string): string
  /** The pane works in this session. */
  bindSession(paneId: string, sessionId: string): void
  onStatus(paneId: string, status: AgentStatus): void
  onCompletion(record: AgentStatusEvent, text: string): void
}

const text = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

/** Takes what the hooks and the notify program of Codex post. */
export function createCodexIntake(deps: CodexIntakeDeps) {
  function completed(paneId: string, post: Record<string, unknown>) {
    const threadId = text(post.threadId)
    const turnId = text(post.turnId)
    const answer = text(post.text)
    if (threadId === undefined || !turnId || answer === undefined) return
    const ref = deps.sessionRef(paneId).replace(/(?:\.\.\.|…)$/, '')
    // Codex names its conversations in threads of their own, whose ends it reports as well
    if (!threadId.startsWith(ref)) return
    if (ref) deps.bindSession(paneId, threadId)
    const full = fullText(answer)
    const record = deps.statuses.handleAgentCompletion(paneId, 'codex', `${threadId}:${turnId}`, full)
    if (record) deps.onCompletion(record, full)
  }

  return (body: unknown): void => {
    const post = (typeof body === 'object' && body !== null ? body : {}) as Record<string, unknown>
    const paneId = text(post.paneId)
    if (!paneId || !deps.alive(paneId)) return
    const status = post.type === 'hook' ? codexHookStatus(text(post.event) ?? '') : undefined
    if (status) deps.onStatus(paneId, status)
    if (post.type === 'agent-turn-complete') completed(paneId, post)
  }
}
