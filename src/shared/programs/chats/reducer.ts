import type { ChatEvent, ChatEventType, ChatStatus } from './events.ts'
import {
  withItem,
  withRequest,
  withText,
  withThinking,
  withToolFinish,
  withToolOutput,
  withToolStart,
} from './items.ts'
import { addUsage } from './usage.ts'
import { type ChatItem, type ChatTurn, type ChatViewRecord, emptyChatView } from './view.ts'

type Change = Partial<ChatViewRecord>

const newTurn = (id: string, user: ChatTurn['user']): ChatTurn => ({
  id,
  user,
  items: [],
  status: 'working',
  startedAt: user.ts,
})

/** The event's turn and a way to replace it. A journal's tail may begin in mid-turn: such a turn is made up here. */
function turnOf(view: ChatViewRecord, { turnId, ts }: { turnId?: string; ts: number }) {
  const index = turnId ? view.turns.findLastIndex(({ id }) => id === turnId) : view.turns.length - 1
  const found = view.turns[index]
  const turn = found ?? newTurn(turnId || `t-${ts}`, { text: '', ts })
  const turnsWith = (change: Partial<ChatTurn>) =>
    found ? view.turns.with(index, { ...turn, ...change }) : [...view.turns, { ...turn, ...change }]
  return { turn, turnsWith, isKnown: Boolean(found) }
}

const onItems =
  <Event extends { turnId: string; ts: number }>(rule: (items: ChatItem[], event: Event) => ChatItem[]) =>
  (view: ChatViewRecord, event: Event): Change => {
    const { turn, turnsWith, isKnown } = turnOf(view, event)
    const items = rule(turn.items, event)
    return isKnown && items === turn.items ? {} : { turns: turnsWith({ items }) }
  }

const unlessWaiting = (pending: string[], status: ChatStatus): ChatStatus => (pending.length ? 'needs_you' : status)

function startTurn(view: ChatViewRecord, { turnId, text, attachments, source, ts }: ChatEvent<'turn.start'>): Change {
  if (view.turns.some(({ id }) => id === turnId)) return {}
  return {
    turns: [...view.turns, newTurn(turnId, { text, attachments, source, ts })],
    lastError: undefined,
    status: unlessWaiting(view.pending, 'working'),
  }
}

function openRequest(view: ChatViewRecord, event: ChatEvent<'permission.request'>): Change {
  const { turns } = onItems(withRequest)(view, event)
  if (!turns) return {}
  const pending = view.pending.includes(event.requestId) ? view.pending : [...view.pending, event.requestId]
  return { turns, pending, status: 'needs_you' }
}

function resolveRequest(view: ChatViewRecord, { requestId, decision, by }: ChatEvent<'permission.resolved'>): Change {
  const index = view.turns.findLastIndex(({ items }) =>
    items.some(({ kind, id }) => kind === 'permission' && id === requestId),
  )
  const turn = view.turns[index]
  const answer = { resolved: decision, resolvedBy: by ?? 'human' }
  const items = turn && withItem(turn.items, 'permission', requestId, (item) => item && { ...item, ...answer })
  const pending = view.pending.filter((id) => id !== requestId)
  const atRest = view.status === 'needs_you' ? 'idle' : view.status
  return {
    turns: items ? view.turns.with(index, { ...turn, items }) : view.turns,
    pending,
    status: unlessWaiting(pending, view.turns.at(-1)?.status === 'working' ? 'working' : atRest),
  }
}

function addPlan(view: ChatViewRecord, event: ChatEvent<'plan.revision'>): Change {
  const { turn, turnsWith } = turnOf(view, event)
  const { revision, text, planFilePath } = event
  return {
    turns: turnsWith({
      items: [...turn.items, { kind: 'plan', id: `plan-${revision}`, revision, text, planFilePath }],
    }),
    planRevisions: Math.max(view.planRevisions, revision),
  }
}

function endTurn(view: ChatViewRecord, event: ChatEvent<'turn.end'>): Change {
  const { turn, turnsWith } = turnOf(view, event)
  const { status, usage, error, failure, text, ts } = event
  const items = turn.items.map((item): ChatItem => {
    if (item.kind === 'tool' && !item.done) return { ...item, done: true, ok: status === 'ok', endedAt: ts }
    return item.kind === 'permission' && !item.resolved ? { ...item, expired: true } : item
  })
  const lastText = items.findLast((item) => item.kind === 'text')?.text ?? ''
  const finalText = text?.trim() && text.trim() !== lastText.trim() ? text : undefined
  const pending = view.pending.filter((asked) => !items.some(({ kind, id }) => kind === 'permission' && id === asked))
  const hasFailed = status === 'error' || status === 'max_turns'
  const ended = status === 'stopped' ? 'stopped' : 'idle'
  return {
    turns: turnsWith({ items, status, usage, error, failure, finalText, endedAt: ts }),
    pending,
    usage: addUsage(view.usage, usage),
    lastError: (hasFailed && error) || view.lastError,
    status: unlessWaiting(pending, hasFailed ? 'error' : ended),
  }
}

function addError(view: ChatViewRecord, { message, fatal, ts }: ChatEvent<'error'>): Change {
  const turn = view.turns.at(-1)
  const item: ChatItem = { kind: 'error', id: `err-${ts}`, message }
  return {
    turns: turn?.status === 'working' ? view.turns.with(-1, { ...turn, items: [...turn.items, item] }) : view.turns,
    lastError: message,
    status: fatal ? 'error' : view.status,
  }
}

const RULES: { [Type in ChatEventType]: (view: ChatViewRecord, event: ChatEvent<Type>) => Change } = {
  'session.init': (view, event) => ({
    sessionId: event.sessionId || view.sessionId,
    model: event.model ?? view.model,
    permissionMode: event.permissionMode ?? view.permissionMode,
    tools: event.tools ?? view.tools,
  }),
  'turn.start': startTurn,
  'text.delta': onItems(withText),
  'text.final': onItems(withText),
  thinking: onItems(withThinking),
  'tool.start': onItems(withToolStart),
  'tool.output': onItems(withToolOutput),
  'tool.finish': onItems(withToolFinish),
  'permission.request': openRequest,
  'permission.resolved': resolveRequest,
  'plan.revision': addPlan,
  'turn.end': endTurn,
  error: addError,
  status: (_view, { status, detail }) => ({ status, statusDetail: detail }),
}

/**
 * Always a new view, which shares every turn and item that the event left alone: pages draw again only what is not
 * the same object. A journal written by a later version may hold types that are unknown here.
 */
export function applyChatEvent<Type extends ChatEventType>(
  view: ChatViewRecord,
  event: ChatEvent<Type>,
): ChatViewRecord {
  const change = Object.hasOwn(RULES, event.type) ? RULES[event.type](view, event) : undefined
  return { ...view, ...change, updatedAt: Math.max(view.updatedAt, event.ts || 0) }
}

export const reduceChatEvents = (chatId: string, events: readonly ChatEvent[]): ChatViewRecord =>
  events.reduce<ChatViewRecord>(applyChatEvent, emptyChatView(chatId))
