import type { Clock } from '#main/base/timing'
import type { CodexTurnEvent } from '#main/programs/sessions'
import { textOnly } from '#shared/base'
import {
  type AgentStatus,
  type AgentStatusEvent,
  NOT_SERVED,
  OF_REGION,
  programFailure,
} from '#shared/programs/harness'
import { codexHookStatus } from '../codex-hooks.ts'
import { fullText } from '../transcripts/plain-text.ts'
import { type AgentStatuses, isOpenQuestion } from './statuses.ts'
import { LIMIT_REACHED } from './stop-failure.ts'

/** Codex takes the working line off the screen only when its hooks have ended: on a busy machine, seconds later. */
const SCREEN_LAG_MS = 5000

/** By Codex's name for what went wrong. */
const ERRORS: ReadonlyMap<string, string> = new Map([
  ['usage_limit_exceeded', LIMIT_REACHED],
  ['unauthorized', 'Нужно войти в аккаунт заново'],
])
const LOCKED =
  'Codex: начало беседы закрыто для этого аккаунта. Перезапустите панель («⋯» → «Модель и усилия»), и беседа продолжится целиком'
const BROKEN = /^stream disconnected before completion/i

export interface CodexIntakeDeps {
  clock: Clock
  statuses: AgentStatuses
  alive(paneId: string): boolean
  /** The pane's screen shows a question. */
  asks(paneId: string): boolean
  /** The session that the pane works in, perhaps only the beginning of its id; empty while it is unknown. */
  sessionRef(paneId: string): string
  /** The pane works in this session. */
  bindSession(paneId: string, sessionId: string): void
  /** Looks into the pane's session file, which tells of its turns. */
  readTurns(paneId: string): void
  onStatus(paneId: string, status: AgentStatus): void
  /** A turn has begun, also one that the application had to begin itself. */
  onStarted(paneId: string): void
  onCompletion(record: AgentStatusEvent, text: string): void
  /** The human has stopped the turn, or it ended without a word. */
  onUnanswered(paneId: string, end: 'stopped' | 'silent'): void
  onNetFailure(paneId: string, message: string): void
  onFailure(paneId: string, error: string): void
}

/**
 * Takes what Codex reports of its turns. Its session file tells when they begin and end, and the screen when it asks. While
 * the file is unknown, screen, hooks and notify program tell all; the latter can't start once a conversation is long.
 */
export function createCodexIntake(deps: CodexIntakeDeps) {
  /** when a hook last said that the pane's turn ended or asks */
  const pausedAt = new Map<string, number>()
  /** by pane, the turns that its session file has told of, and whether the last one runs */
  const turns = new Map<string, { told: Set<string>; runs: boolean }>()
  /** when a pane's program was missed, which had reported nothing of its end */
  const missedAt = new Map<string, number>()

  function completed(paneId: string, threadId: string, turnId: string, answer: string) {
    const full = fullText(answer)
    const id = `${threadId}:${turnId}`
    const record = deps.statuses.handleAgentCompletion(paneId, 'codex', id, full, { whole: answer })
    if (record) deps.onCompletion(record, full)
  }

  function notified(paneId: string, post: Record<string, unknown>) {
    const threadId = textOnly(post.threadId)
    const turnId = textOnly(post.turnId)
    const answer = textOnly(post.text)
    if (threadId === undefined || !turnId || answer === undefined) return
    const ref = deps.sessionRef(paneId)
    // Codex names its conversations in threads of their own, whose ends it reports as well
    if (!threadId.startsWith(ref)) return
    if (ref) deps.bindSession(paneId, threadId)
    // The session file tells the answer, and whether the turn has only made a plan, which may not be drawn yet.
    if (turns.get(paneId)?.told.has(turnId)) return deps.readTurns(paneId)
    // Without the file, what is said beside a question may belong to a plan: it never counts as an answer.
    if (deps.asks(paneId)) return
    completed(paneId, threadId, turnId, answer)
  }

  function failed(paneId: string, { type, message }: { type: string; message: string }) {
    if (OF_REGION.test(message)) deps.onFailure(paneId, NOT_SERVED)
    else if (programFailure(message, deps.clock.now())?.kind === 'account') deps.onFailure(paneId, LOCKED)
    else if (BROKEN.test(message)) deps.onNetFailure(paneId, message)
    else deps.onFailure(paneId, ERRORS.get(type) ?? (message ? `Codex: ${message}` : 'Ход Codex упал'))
  }

  /** What is seen of the screen tells of the turn only while nothing better does; questions stand nowhere else. */
  function shownBesideFile(paneId: string, shown: AgentStatus, runs: boolean) {
    if (shown === 'waiting') deps.onStatus(paneId, 'waiting')
    else if (isOpenQuestion(deps.statuses.agentStatusEventOf(paneId))) deps.onStatus(paneId, runs ? 'working' : 'idle')
  }

  /** The hook of a question comes before it is drawn. */
  function hasAskedSince(paneId: string, at: number) {
    const record = deps.statuses.agentStatusEventOf(paneId)
    return deps.asks(paneId) || (isOpenQuestion(record) && record.ts > at)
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
      // The end of the turn follows in the session file, with its answer.
      if (status && !(status === 'idle' && turns.get(paneId)?.runs)) deps.onStatus(paneId, status)
      if (post.type === 'agent-turn-complete') notified(paneId, post)
    },

    shown(paneId: string, status: AgentStatus): void {
      const since = deps.clock.now() - (pausedAt.get(paneId) ?? Number.NEGATIVE_INFINITY)
      // A turn that really goes on is shown again: its working line never stands still.
      if (status === 'working' && since >= 0 && since < SCREEN_LAG_MS) return
      pausedAt.delete(paneId)
      const turn = turns.get(paneId)
      if (turn) shownBesideFile(paneId, status, turn.runs)
      else deps.onStatus(paneId, status)
    },

    /** The session file tells of a turn. */
    turn(paneId: string, event: CodexTurnEvent, threadId: string): void {
      const { kind, turnId } = event
      // Its file may be read late. Only an answer is still worth telling.
      const isLate = event.at <= (missedAt.get(paneId) ?? Number.NEGATIVE_INFINITY)
      if (isLate && !(kind === 'ended' && event.answer.trim())) return
      turns.set(paneId, { told: (turns.get(paneId)?.told ?? new Set()).add(turnId), runs: kind === 'started' })
      if (kind !== 'started') pausedAt.delete(paneId)
      if (kind === 'started') {
        deps.onStarted(paneId)
        // The file may be read only when the turn already asks something.
        if (!hasAskedSince(paneId, event.at)) deps.onStatus(paneId, 'working')
      } else if (kind === 'ended' && event.error) failed(paneId, event.error)
      else if (kind === 'ended' && event.isPlan) {
        // The turn is over, and must not go on after a restart: that would pass for the user's approval.
        deps.onStatus(paneId, 'idle')
        if (deps.asks(paneId)) deps.onStatus(paneId, 'waiting')
      } else if (kind === 'ended' && event.answer.trim()) {
        completed(paneId, threadId, turnId, event.answer)
        // The notify program may have told the answer already.
        deps.onStatus(paneId, 'idle')
      } else {
        deps.onStatus(paneId, 'idle')
        deps.onUnanswered(paneId, kind === 'aborted' ? 'stopped' : 'silent')
      }
    },

    missed: (paneId: string): unknown => missedAt.set(paneId, deps.clock.now()),
    /** Whether the pane's session file tells of its turns, and the screen no longer has to. */
    hasTurns: (paneId: string): boolean => turns.has(paneId),
    /** Another session, or another process: what runs there is unknown. */
    forget(paneId: string): void {
      turns.delete(paneId)
      pausedAt.delete(paneId)
    },
  }
}
