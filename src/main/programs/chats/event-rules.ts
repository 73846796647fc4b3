import { cutWords } from '#shared/base'
import {
  addUsage,
  type ChatEvent,
  type ChatEventBody,
  type ChatMeta,
  type ChatStatus,
  EMPTY_USAGE,
  INTERRUPTED,
  type TurnEndStatus,
} from '#shared/programs/chats'
import type { AttentionItem } from '#shared/programs/harness'
import { plainText } from '#shared/programs/markdown'
import { DEFAULT_TITLES } from './chat-rules.ts'
import type { ChatEngine } from './engine.ts'
import { isAtWork, LAST_TEXT_LENGTH, shortText } from './meta.ts'

// What an event means for the chat's record and for the human.

const FIRST_TITLE_LENGTH = 60
const ATTENTION_TEXT_LENGTH = 300

/** The call for the request was taken back when its time was up. */
export const UNANSWERED = 'агент просил разрешения, но никто не ответил — сделано не всё'

const STATUS_AFTER: Record<TurnEndStatus, ChatStatus> = {
  ok: 'idle',
  max_turns: 'idle',
  stopped: 'stopped',
  error: 'error',
}

export type ChatAttention = Omit<AttentionItem, 'id' | 'seen'>

function titleAfter({ title, kind }: ChatMeta, text: string): string {
  const firstLine = text.trim().split('\n', 1)[0] ?? ''
  return (title === DEFAULT_TITLES[kind] && cutWords(firstLine.trim(), FIRST_TITLE_LENGTH)) || title
}

/** A program may also ask between turns, and no turn's end follows the answer then. */
function statusAfterAnswer(engine: ChatEngine | undefined): ChatStatus {
  if (engine?.pendingRequests.length) return 'needs_you'
  return engine?.busy ? 'working' : 'idle'
}

/** Nothing when the record stays as it is. */
export function changeBy(meta: ChatMeta, event: ChatEvent, engine?: ChatEngine): Partial<ChatMeta> | undefined {
  const toStatus = (status: ChatStatus) => (status === meta.status ? undefined : { status })
  switch (event.type) {
    case 'session.init':
      return event.sessionId && event.sessionId !== meta.nativeSessionId
        ? { nativeSessionId: event.sessionId }
        : undefined
    case 'turn.start':
      return {
        // What a helper asks stays open while the agent goes on by itself.
        status: engine?.pendingRequests.length ? 'needs_you' : 'working',
        updatedAt: event.ts,
        title: titleAfter(meta, event.text),
      }
    case 'permission.request':
      return { status: 'needs_you', updatedAt: event.ts }
    case 'permission.resolved':
      return meta.status === 'needs_you' ? toStatus(statusAfterAnswer(engine)) : undefined
    case 'text.final':
      return event.text.trim() ? { lastText: shortText(event.text, LAST_TEXT_LENGTH) } : undefined
    case 'plan.revision':
      return { planRevisions: Math.max(meta.planRevisions ?? 0, event.revision) }
    case 'turn.end':
      return {
        status: STATUS_AFTER[event.status],
        updatedAt: event.ts,
        unread: true,
        lastText: shortText(event.text, LAST_TEXT_LENGTH) ?? meta.lastText,
        lastUsage: event.usage ? addUsage(meta.lastUsage ?? EMPTY_USAGE, event.usage) : meta.lastUsage,
      }
    case 'error':
      return event.fatal ? toStatus('error') : undefined
    case 'status':
      return toStatus(event.status)
    default:
      return undefined
  }
}

export const attentionOf = (
  { id: refId, agentId, workspaceId, title }: ChatMeta,
  reason: ChatAttention['reason'],
  text: string,
  ts = Date.now(),
): ChatAttention => ({ kind: 'chat', refId, agentId, workspaceId, title, ts, reason, text })

/** `meta` is the record after the event. */
export function attentionFor(meta: ChatMeta, event: ChatEvent<'permission.request' | 'turn.end'>): ChatAttention {
  if (event.type === 'permission.request') {
    const detail = event.detail || event.questions?.map(({ question }) => question).join(' ')
    const text = [event.title, detail].filter(Boolean).join(': ')
    return attentionOf(meta, event.kind === 'question' ? 'question' : 'permission', text, event.ts)
  }
  const hasFailed = event.status === 'error' || event.unanswered === true
  const why = event.unanswered ? UNANSWERED : event.error
  const text = (hasFailed && why) || plainText(meta.lastText ?? '')
  return attentionOf(meta, hasFailed ? 'error' : 'done', text.slice(0, ATTENTION_TEXT_LENGTH), event.ts)
}

/** The turn in which the events end. It may have begun before the first of them, or its beginning may be lost. */
export function openTurnId(events: readonly ChatEvent[]): string | undefined {
  const last = events.findLast((event) => 'turnId' in event && event.turnId)
  const turnId = last && 'turnId' in last ? last.turnId : undefined
  return events.some((event) => event.type === 'turn.end' && event.turnId === turnId) ? undefined : turnId
}

/** What a program that is gone would still have said. Without it the chat would wait for ever, and take no message. */
export function lastWords(events: readonly ChatEvent[]): ChatEventBody[] {
  const ended = new Set<string>()
  const asked = new Set<string>()
  for (const event of events) {
    if (event.type === 'turn.end') ended.add(event.turnId)
    // Others are closed by the end of their turn.
    if (event.type === 'permission.request' && ended.has(event.turnId)) asked.add(event.requestId)
    if (event.type === 'permission.resolved') asked.delete(event.requestId)
  }
  const words: ChatEventBody[] = []
  for (const requestId of asked) {
    words.push({ type: 'permission.resolved', requestId, decision: { behavior: 'deny' }, by: 'stop' })
  }
  const turnId = openTurnId(events)
  const last = events.at(-1)
  if (turnId) words.push({ type: 'turn.end', turnId, status: 'stopped', error: INTERRUPTED })
  else if (last?.type === 'status' && isAtWork(last.status)) words.push({ type: 'status', status: 'idle' })
  return words
}
