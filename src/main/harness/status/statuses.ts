import type { AgentCompletion, AgentProvider, AgentStatus, AgentStatusEvent } from '#shared/harness'
import { type ClaudeHookPost, runsInBackground } from '../claude-hooks.ts'
import { isToolEvent, notificationNeedsHuman } from './hook-post.ts'
import { stopFailureNeedsHuman } from './stop-failure.ts'

/**
 * The hooks of tools run in the background, and a script notes its time only once it has started. So the post of a tool
 * may bear a later time than that of the permission prompt or the end of the turn which followed it.
 */
const WAITING_JITTER_MS = 1500
const COMPLETION_LENGTH = 4000
const COMPLETION_IDS = 4096

type Verdict = Pick<AgentStatusEvent, 'status' | 'error'>

/** The agent asks; a pane that waits because its turn failed asks nothing. */
export const isOpenQuestion = (
  record: AgentStatusEvent | undefined,
): record is AgentStatusEvent & { status: 'waiting' } => record?.status === 'waiting' && !record.error

/**
 * One status for every pane, from whatever source. Each operation answers the new record, or nothing when the post
 * or reading changes none.
 */
export class AgentStatuses {
  private readonly statuses = new Map<string, AgentStatusEvent>()
  /** where Claude Code keeps the pane's conversation; outlives the process */
  private readonly transcripts = new Map<string, string>()
  private readonly completedTexts = new Map<string, string>()
  private readonly completionIds = new Set<string>()
  private readonly hookAt = new Map<string, number>()
  /** the newest of the hooks that Claude Code waits for: their times are in the true order */
  private readonly awaitedHook = new Map<string, { at: number; endsTurn: boolean }>()
  private readonly waitingAt = new Map<string, number>()

  constructor(private readonly now: () => number = Date.now) {}

  getAgentStatuses(): AgentStatusEvent[] {
    return [...this.statuses.values()]
  }

  agentStatusEventOf(paneId: string): AgentStatusEvent | undefined {
    return this.statuses.get(paneId)
  }

  agentStatusOf(paneId: string): AgentStatus | undefined {
    return this.statuses.get(paneId)?.status
  }

  /** The pane's last finished answer; empty without one. */
  completedResponse(paneId: string): string {
    return this.completedTexts.get(paneId) ?? ''
  }

  getTranscriptPath(paneId: string): string | undefined {
    return this.transcripts.get(paneId)
  }

  /** Hook posts arrive out of order; one that was fired before the pane's newest is stale. */
  isStaleHook({ paneId, event, firedAt }: Pick<ClaudeHookPost, 'paneId' | 'event' | 'firedAt'>): boolean {
    const newest = this.past(this.hookAt.get(paneId))
    const awaited = this.awaitedHook.get(paneId)
    const at = this.past(awaited?.at)
    if (firedAt <= 0) return false
    if (!runsInBackground(event)) return firedAt < Math.max(at, newest - WAITING_JITTER_MS)
    return firedAt < newest || (awaited?.endsTurn === true && isToolEvent(event) && firedAt < at + WAITING_JITTER_MS)
  }

  handleAgentHook(post: ClaudeHookPost): AgentStatusEvent | undefined {
    const { paneId, event, firedAt, subagent, transcriptPath } = post
    if (!paneId || !event || this.isStaleHook(post)) return undefined
    if (firedAt > this.past(this.hookAt.get(paneId))) this.hookAt.set(paneId, firedAt)
    if (firedAt > 0 && !runsInBackground(event)) {
      this.awaitedHook.set(paneId, { at: firedAt, endsTurn: event === 'Stop' && !subagent })
    }
    if (subagent && !isToolEvent(event) && event !== 'PermissionRequest') return undefined
    if (transcriptPath && !subagent) this.transcripts.set(paneId, transcriptPath)

    const verdict = this.judge(post)
    if (!verdict || this.isRepeat(paneId, verdict)) return undefined
    if (verdict.status === 'waiting') this.waitingAt.set(paneId, firedAt > 0 ? firedAt : this.now())
    else this.waitingAt.delete(paneId)
    return this.record(paneId, event, verdict)
  }

  /** What a screen reader or a plugin decided. */
  handleHarnessStatus(
    paneId: string,
    status: AgentStatus,
    event: string,
    error?: string,
  ): AgentStatusEvent | undefined {
    const verdict: Verdict = error ? { status, error } : { status }
    return !paneId || this.isRepeat(paneId, verdict) ? undefined : this.record(paneId, event, verdict)
  }

  handleCodexStatus(paneId: string, status: AgentStatus): AgentStatusEvent | undefined {
    return !paneId || this.agentStatusOf(paneId) === status ? undefined : this.record(paneId, 'CodexScreen', { status })
  }

  /** Every answer counts once, however often its program reports it. */
  handleAgentCompletion(
    paneId: string,
    agent: AgentProvider,
    id: string,
    answer: string,
    { heuristic = false } = {},
  ): AgentStatusEvent | undefined {
    const text = answer.trim().slice(0, COMPLETION_LENGTH)
    const key = `${paneId}:${agent}:${id}`
    if (!paneId || !id || !text || this.completionIds.has(key)) return undefined
    this.completionIds.add(key)
    const [oldest] = this.completionIds
    if (this.completionIds.size > COMPLETION_IDS && oldest !== undefined) this.completionIds.delete(oldest)

    this.completedTexts.set(paneId, text)
    this.waitingAt.delete(paneId)
    const completion: AgentCompletion = { id, text, agent, ...(heuristic && { heuristic }) }
    return this.record(paneId, 'AgentTurnComplete', { status: 'idle' }, completion)
  }

  /** The pane's process ended. Hooks that it fired before may still arrive and must not bring the pane back to work. */
  clearAgentStatus(paneId: string): void {
    this.statuses.delete(paneId)
    this.completedTexts.delete(paneId)
    this.waitingAt.delete(paneId)
    this.hookAt.set(paneId, this.now())
    this.awaitedHook.set(paneId, { at: this.now(), endsTurn: false })
  }

  /** A time ahead of the clock is from before the clock was set back: nothing may wait until it comes again. */
  private past(at = 0): number {
    return at <= this.now() ? at : 0
  }

  private judge(post: ClaudeHookPost): Verdict | undefined {
    const { paneId, event, firedAt } = post
    if (isToolEvent(event)) {
      const early = firedAt - this.past(this.waitingAt.get(paneId)) < WAITING_JITTER_MS
      return this.agentStatusOf(paneId) === 'waiting' && early ? undefined : { status: 'working' }
    }
    switch (event) {
      case 'UserPromptSubmit':
        return { status: 'working' }
      case 'PermissionRequest':
        return { status: 'waiting' }
      case 'Stop':
        return { status: post.hasBackgroundWork ? 'working' : 'idle' }
      case 'StopFailure': {
        const error = stopFailureNeedsHuman(post.error, post.lastAssistantMessage)
        return error ? { status: 'waiting', error } : { status: 'idle' }
      }
      case 'Notification':
        return notificationNeedsHuman(post.notificationType) ? { status: 'waiting' } : undefined
      default:
        return undefined
    }
  }

  private isRepeat(paneId: string, { status, error }: Verdict): boolean {
    const old = this.statuses.get(paneId)
    return old?.status === status && !error && !old.error && !old.completion
  }

  private record(paneId: string, event: string, verdict: Verdict, completion?: AgentCompletion): AgentStatusEvent {
    const record = { paneId, ...verdict, event, ts: this.now(), ...(completion && { completion }) }
    this.statuses.set(paneId, record)
    return record
  }
}
