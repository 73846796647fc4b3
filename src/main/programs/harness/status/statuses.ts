import {
  type AgentCompletion,
  type AgentProvider,
  type AgentStatus,
  type AgentStatusEvent,
  START_QUESTION,
} from '#shared/programs/harness'
import { type ClaudeHookPost, runsInBackground } from '../claude-hooks.ts'
import { COMPACTION, isToolEvent, notificationNeedsHuman, STALE_RESUME } from './hook-post.ts'
import { LIMIT_RESET, stopFailureNeedsHuman } from './stop-failure.ts'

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
  private readonly completedTexts = new Map<string, { text: string; whole: string }>()
  private readonly completionIds = new Set<string>()
  private readonly hookAt = new Map<string, number>()
  /** the newest of the hooks that Claude Code waits for: their times are in the true order */
  private readonly awaitedAt = new Map<string, number>()
  /** when the pane's turn ended or was stopped, until the next one is reported */
  private readonly endedAt = new Map<string, number>()
  private readonly waitingAt = new Map<string, number>()
  /** the panes whose agents have gone on in the background since their last turn */
  private readonly background = new Set<string>()
  /** the panes whose programs have begun a turn */
  private readonly begun = new Set<string>()
  private clockAt = 0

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

  /**
   * The panes whose agents would be cut off now, or wait for an answer that they could not get any more. A failed turn is
   * over, unless its pane `goesOn` later.
   */
  atWork(goesOn: (paneId: string) => boolean): string[] {
    return this.getAgentStatuses().flatMap(({ paneId, status, error }) =>
      status === 'idle' || (error && !goesOn(paneId)) ? [] : paneId,
    )
  }

  /** Its program has had a turn, and not only asked something at its start. */
  hasBegun(paneId: string): boolean {
    return this.begun.has(paneId)
  }

  /** Claude Code only makes the pane's conversation shorter, at the human's bidding: no turn is under way. */
  isCompacting(paneId: string): boolean {
    return this.statuses.get(paneId)?.event === COMPACTION
  }

  worksInBackground(paneId: string): boolean {
    return this.background.has(paneId)
  }

  /** The pane's last finished answer; empty without one. */
  completedResponse(paneId: string): string {
    return this.completedTexts.get(paneId)?.text ?? ''
  }

  /** The same, however long it is. */
  wholeResponse(paneId: string): string {
    return this.completedTexts.get(paneId)?.whole ?? ''
  }

  getTranscriptPath(paneId: string): string | undefined {
    return this.transcripts.get(paneId)
  }

  noteTranscript(paneId: string, path: string): void {
    this.transcripts.set(paneId, path)
  }

  /** Hook posts arrive out of order; one that was fired before the pane's newest is stale. */
  isStaleHook({ paneId, event, firedAt }: Pick<ClaudeHookPost, 'paneId' | 'event' | 'firedAt'>): boolean {
    this.followClock()
    if (firedAt <= 0) return false
    const newest = this.hookAt.get(paneId) ?? 0
    if (!runsInBackground(event)) {
      return firedAt < Math.max(this.awaitedAt.get(paneId) ?? 0, newest - WAITING_JITTER_MS)
    }
    const endedAt = this.endedAt.get(paneId)
    return firedAt < newest || (endedAt !== undefined && isToolEvent(event) && firedAt < endedAt + WAITING_JITTER_MS)
  }

  handleAgentHook(post: ClaudeHookPost): AgentStatusEvent | undefined {
    const { paneId, event, subagent, transcriptPath } = post
    if (!paneId || !event || this.isStaleHook(post)) return undefined
    // A hook that was fired before the clock was set back names a time that is still to come.
    const firedAt = Math.min(post.firedAt, this.clockAt)
    if (firedAt > (this.hookAt.get(paneId) ?? 0)) this.hookAt.set(paneId, firedAt)
    // It says nothing of the pane's own agent, whose turn may have failed just before, and be reported just after.
    if (subagent && !isToolEvent(event) && event !== 'PermissionRequest') return undefined
    if (firedAt > 0 && !runsInBackground(event)) {
      this.awaitedAt.set(paneId, firedAt)
      if (event === 'Stop') this.endedAt.set(paneId, firedAt)
      else this.endedAt.delete(paneId)
    }
    if (transcriptPath && !subagent) this.transcripts.set(paneId, transcriptPath)
    // A sub-agent that reports from a pane at rest works in the background, too.
    const isAtRest = (this.agentStatusOf(paneId) ?? 'idle') === 'idle'
    if (event === 'Stop' ? post.hasBackgroundWork : subagent && isAtRest) this.background.add(paneId)
    else if (event === 'Stop') this.background.delete(paneId)

    const verdict = this.judge({ ...post, firedAt })
    // The pane's turn begins only now: before, its conversation was made shorter.
    const isNext = event === 'UserPromptSubmit' && this.isCompacting(paneId)
    const isKnown = !verdict || (!isNext && this.isRepeat(paneId, verdict))
    // One question may follow another without a word between them.
    if (event === 'PermissionRequest' || (!isKnown && verdict.status === 'waiting')) {
      this.waitingAt.set(paneId, firedAt > 0 ? firedAt : this.now())
    } else if (!isKnown) this.waitingAt.delete(paneId)
    if (isKnown) return undefined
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
    // Hooks of the stopped turn may still be on their way, and must not bring the pane back to work.
    if (status === 'idle') this.endedAt.set(paneId, this.followClock())
    return !paneId || this.isRepeat(paneId, verdict) ? undefined : this.record(paneId, event, verdict)
  }

  handleCodexStatus(paneId: string, status: AgentStatus): AgentStatusEvent | undefined {
    const old = this.statuses.get(paneId)
    // The input line also shows after a turn that failed, whose error stays until the next one.
    if (!paneId || old?.status === status || (status === 'idle' && old?.error)) return undefined
    if (status === 'idle') return this.handleRest(paneId, 'CodexScreen')
    return this.record(paneId, 'CodexScreen', { status })
  }

  /** The program shows its input line. One that was only opened has finished nothing: its pane has no status yet. */
  handleRest(paneId: string, event: string): AgentStatusEvent | undefined {
    if (this.begun.has(paneId)) return this.handleHarnessStatus(paneId, 'idle', event)
    const asked = this.statuses.delete(paneId)
    return asked ? { paneId, status: 'idle', event: START_QUESTION, ts: this.now() } : undefined
  }

  /** Every answer counts once, however often its program reports it. `whole`: without the cut that `answer` may have. */
  handleAgentCompletion(
    paneId: string,
    agent: AgentProvider,
    id: string,
    answer: string,
    { heuristic = false, whole = answer } = {},
  ): AgentStatusEvent | undefined {
    const text = answer.trim().slice(0, COMPLETION_LENGTH)
    const key = `${paneId}:${agent}:${id}`
    if (!paneId || !id || !text || this.completionIds.has(key)) return undefined
    this.completionIds.add(key)
    const [oldest] = this.completionIds
    if (this.completionIds.size > COMPLETION_IDS && oldest !== undefined) this.completionIds.delete(oldest)

    this.completedTexts.set(paneId, { text, whole: whole.trim() })
    this.waitingAt.delete(paneId)
    const completion: AgentCompletion = { id, text, agent, ...(heuristic && { heuristic }) }
    return this.record(paneId, 'AgentTurnComplete', { status: 'idle' }, completion)
  }

  /** The pane's process ended. Hooks that it fired before may still arrive and must not bring the pane back to work. */
  clearAgentStatus(paneId: string): void {
    this.statuses.delete(paneId)
    this.begun.delete(paneId)
    this.background.delete(paneId)
    this.completedTexts.delete(paneId)
    this.waitingAt.delete(paneId)
    const now = this.followClock()
    this.hookAt.set(paneId, now)
    this.awaitedAt.set(paneId, now)
    this.endedAt.delete(paneId)
  }

  /** The pane is gone, and none of its hooks come any more. */
  forget(paneId: string): void {
    this.clearAgentStatus(paneId)
    for (const table of [this.transcripts, this.hookAt, this.awaitedAt]) table.delete(paneId)
  }

  /** Once the clock was set back, the noted times say nothing: no hook may be dropped until they come again. */
  private followClock(): number {
    const now = this.now()
    if (now < this.clockAt) {
      for (const times of [this.hookAt, this.awaitedAt, this.endedAt, this.waitingAt]) times.clear()
    }
    this.clockAt = now
    return now
  }

  private judge(post: ClaudeHookPost): Verdict | undefined {
    const { paneId, event, firedAt } = post
    if (isToolEvent(event)) {
      const early = firedAt - (this.waitingAt.get(paneId) ?? 0) < WAITING_JITTER_MS
      return this.agentStatusOf(paneId) === 'waiting' && early ? undefined : { status: 'working' }
    }
    switch (event) {
      case 'UserPromptSubmit':
        return { status: 'working' }
      case 'PermissionRequest':
        return { status: 'waiting' }
      case COMPACTION:
        // By itself Claude Code does it in the middle of a turn.
        return post.source === 'manual' ? { status: 'working' } : undefined
      case 'Stop':
        return { status: post.hasBackgroundWork ? 'working' : 'idle' }
      case 'StopFailure': {
        const error = stopFailureNeedsHuman(post.error, post.lastAssistantMessage)
        return error ? { status: 'waiting', error } : { status: 'idle' }
      }
      case 'Notification':
        // The turn has failed before, and nothing is asked that would keep a prompt back.
        if (post.notificationType.trim() === STALE_RESUME) return { status: 'waiting', error: LIMIT_RESET }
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
    if (verdict.status !== 'waiting') this.begun.add(paneId)
    const record = { paneId, ...verdict, event, ts: this.now(), ...(completion && { completion }) }
    this.statuses.set(paneId, record)
    return record
  }
}
