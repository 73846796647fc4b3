import { fields, isRecord, numberOnly, objectOrEmpty, oneOf, textOnly, trimmed } from '#shared/base'
import {
  CHAT_STATUSES,
  type ChatMeta,
  type ChatStatus,
  type ChatUsage,
  COST_SOURCES,
  EMPTY_USAGE,
  normalizeChatEngine,
  USAGE_COUNTERS,
} from '#shared/programs/chats'
import { isTaskWorktree } from '#shared/project/git'

export const TITLE_LENGTH = 200
export const LAST_TEXT_LENGTH = 600

/** Ids of chats and agents become names of folders. */
export const safeChatId = (value: unknown): string | undefined => /^[a-z0-9][\w.-]{0,80}$/i.exec(trimmed(value))?.[0]

/** A turn is under way, whether the program works or waits for an answer. */
export const isAtWork = (status: ChatStatus): boolean => status === 'working' || status === 'needs_you'

/** Trimmed and cut; nothing for a blank one. */
export const shortText = (value: unknown, length: number): string | undefined =>
  textOnly(value)?.trim().slice(0, length) || undefined

const upTo = (length: number) => (value: unknown) => shortText(value, length)
const onlyTrue = (value: unknown) => value === true || undefined
const finite = (value: unknown) => numberOnly(value) ?? 0
const time = (value: unknown) => finite(value) || Date.now()

function storedUsage(value: unknown): ChatUsage | undefined {
  if (!isRecord(value)) return undefined
  const usage: ChatUsage = { ...EMPTY_USAGE }
  for (const counter of USAGE_COUNTERS) usage[counter] = finite(value[counter])
  return { ...usage, costSource: oneOf(COST_SOURCES, usage.costUsd > 0 ? 'estimate' : 'unavailable')(value.costSource) }
}

/** No program outlives the process that ran it. */
const restingStatus = oneOf(
  CHAT_STATUSES.filter((status) => !isAtWork(status)),
  'idle',
)

const storedMeta = fields<ChatMeta>({
  id: (value) => safeChatId(value) ?? '',
  kind: oneOf(['agent'], 'thread'),
  agentId: safeChatId,
  workspaceId: upTo(120),
  cwd: (value) => shortText(value, 1000) ?? '',
  chosenFor: upTo(1000),
  gitBranch: upTo(200),
  engine: normalizeChatEngine,
  readOnly: onlyTrue,
  model: upTo(200),
  hadModel: oneOf(['user', 'account'], undefined),
  effort: upTo(10),
  permissionMode: upTo(30),
  fullMode: upTo(30),
  modeBeforePlan: upTo(30),
  nativeSessionId: upTo(120),
  conversationId: upTo(120),
  title: (value) => shortText(value, TITLE_LENGTH) ?? 'Без названия',
  pinned: onlyTrue,
  unread: onlyTrue,
  readAt: numberOnly,
  status: restingStatus,
  question: () => undefined,
  lastText: upTo(LAST_TEXT_LENGTH),
  lastUsage: storedUsage,
  routineRunId: upTo(120),
  takenOver: onlyTrue,
  answersTo: safeChatId,
  planRevisions: (value) => Math.max(0, Math.floor(finite(value))) || undefined,
  createdAt: time,
  updatedAt: time,
})

export function normalizeChatMeta(raw: unknown): ChatMeta | null {
  const meta = storedMeta(raw)
  // The process ended in the middle of a turn: the user finds the chat in his lists, where its status no longer tells.
  if (isAtWork(oneOf(CHAT_STATUSES, 'idle')(objectOrEmpty(raw).status))) meta.unread = true
  if (meta.kind === 'thread') delete meta.agentId
  if (meta.kind === 'thread' && meta.engine === 'opencode' && !isTaskWorktree(meta.cwd, meta.gitBranch)) {
    // An older version has brought them along from another engine. Here the user neither sees nor changes them. Those
    // of a task he has chosen.
    for (const name of ['permissionMode', 'modeBeforePlan'] as const) {
      if (meta[name] === 'bypassPermissions') delete meta[name]
    }
  }
  return meta.id && meta.cwd && (meta.kind === 'thread' || meta.agentId) ? meta : null
}

/** A new record, in which a field without a value is absent. */
export function metaWith(meta: ChatMeta, change: Partial<ChatMeta>): ChatMeta {
  const entries = Object.entries({ ...meta, ...change })
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined)) as unknown as ChatMeta
}

/** The user himself works with this chat's agent: it belongs to no task, nor to a routine's run that he has left alone. */
export const isUsers = ({ cwd, gitBranch, routineRunId, takenOver }: ChatMeta): boolean =>
  (!routineRunId || Boolean(takenOver)) && !isTaskWorktree(cwd, gitBranch)

/** Somebody else takes the result as soon as the turn ends: a task, a run of a routine, or the teammate who has asked. */
export const isAwaited = (meta: ChatMeta): boolean => !isUsers(meta) || Boolean(meta.answersTo)
