import { type CanonMessage, mergeCanonical, messageFingerprint, renumber } from '#shared/programs/canon'
import type { LinkEntry } from '#shared/programs/conversations'
import { sameSession } from '../providers.ts'
import { isCompactSummary, isRealMessage } from './message-kinds.ts'
import { hasWaitedIn } from './waiting.ts'

export interface JoinInput {
  /** our own copy of the conversation */
  base: readonly CanonMessage[]
  /** what the entry's session holds now */
  incoming: readonly CanonMessage[]
  entry: LinkEntry
  /** how many of `incoming` the session held when we last saw it; undefined when those are not found in it */
  known: number | undefined
  /** a history that has changed is taken as it is */
  tolerant?: boolean
  /** Left out when a conversation goes on in another program: no session lacks it. */
  isLeftOut?(message: CanonMessage): boolean
}

export interface Joined {
  messages: CanonMessage[]
  /** how many of them the session stands for */
  headCount: number
  added: number
  warnings: string[]
  /** the session went another way than the conversation: its own messages, and the last one that both share */
  branch?: { messages: CanonMessage[]; atMsgId: string }
  /** the session as it was read, when its changed history was tolerated */
  ownMessages?: readonly CanonMessage[]
}

/** The session no longer begins as we knew it: the user went back in it, and on from there. */
export class HistoryChanged extends Error {
  override message =
    'История CLI изменилась после синхронизации. Переключение остановлено; полный общий архив сохранён.'
}

/** The last stored message may be an answer that its program was still writing when it was read. */
function withLastReread(stored: readonly CanonMessage[], incoming: readonly CanonMessage[]) {
  const again = incoming.findLast(({ id }) => id === stored.at(-1)?.id)
  return again ? stored.with(-1, again) : stored
}

function merge(before: readonly CanonMessage[], incoming: readonly CanonMessage[], partsAt?: number) {
  const base = withLastReread(before, incoming)
  const { messages, added, diverged } = mergeCanonical(base, incoming)
  const joined = { messages: renumber(messages), added }
  const at = diverged?.atIndex ?? partsAt
  if (at === undefined) return joined
  const stored = new Set(base.map(({ id }) => id))
  const own = renumber([...base.slice(0, at), ...incoming.filter(({ id }) => !stored.has(id))])
  return { ...joined, branch: { messages: own, atMsgId: base[at - 1]?.id ?? '' } }
}

/** For a session whose messages are the stored ones themselves, or have nothing to do with them. */
function joinByIds(base: readonly CanonMessage[], incoming: readonly CanonMessage[], warnings: string[]): Joined {
  const joined = merge(base, incoming)
  const last = incoming.at(-1)
  return { ...joined, headCount: joined.messages.findLastIndex(({ id }) => id === last?.id) + 1, warnings }
}

/** For a session that stands for the stored messages that it was given, and has gone on with `fresh`. */
function joinAfter({ base, entry, isLeftOut }: JoinInput, fresh: readonly CanonMessage[], warnings: string[]): Joined {
  const heldAt = base.findIndex(({ id }) => id === entry.writtenThrough?.msgId)
  const lacked = base.filter(
    (message, index) =>
      heldAt >= 0 &&
      index > heldAt &&
      !sameSession(message.origin, entry) &&
      isRealMessage(message) &&
      !isLeftOut?.(message),
  )
  if (lacked.length > 0 && !fresh.some(isRealMessage)) {
    return { messages: renumber(base), headCount: heldAt + 1, added: 0, warnings }
  }
  // A session that went on without the turns of another program can never be given them in their place.
  const turn = lacked.find((message) => !hasWaitedIn(entry.sessionId, message))
  const joined = merge(base, fresh, turn && base.indexOf(turn))
  return { ...joined, headCount: joined.messages.length, warnings }
}

/** One that we have stored already only shows that the user went back behind what followed it. */
function isNewSummary(first: CanonMessage | undefined, base: readonly CanonMessage[]): boolean {
  if (!first || !isCompactSummary(first)) return false
  const print = messageFingerprint(first.role, first.blocks)
  return !base.some(
    (message) => isCompactSummary(message) && messageFingerprint(message.role, message.blocks) === print,
  )
}

/** Whether the user went back to before all that we have stored of the session in this part: a copy has stored more. */
function lacksAll(incoming: readonly CanonMessage[], part: readonly CanonMessage[], entry: LinkEntry): boolean {
  const own = part.filter(({ origin }) => sameSession(origin, entry))
  const present = new Set(incoming.map(({ id }) => id))
  return own.length > 0 && !own.some(({ id }) => present.has(id))
}

/**
 * Joins a fresh read with our copy. What we wrote into the session comes back flattened and under new ids, so the
 * stored messages take its place.
 */
export function joinRead(input: JoinInput): Joined {
  const { base, incoming, entry, known, tolerant } = input
  // Not by the number of its messages: a program is not given those that would say nothing to it.
  const seenBefore = entry.nativeProjection !== undefined || (entry.writtenThrough?.count ?? 0) > 0
  if (base.length === 0 || !seenBefore) {
    if (!tolerant && lacksAll(incoming, base, entry)) throw new HistoryChanged()
    return joinByIds(base, incoming, [])
  }
  if (known !== undefined) {
    const fresh = incoming.slice(known)
    const heldAt = base.findIndex(({ id }) => id === entry.writtenThrough?.msgId)
    if (!tolerant && (heldAt >= 0 || known === 0) && lacksAll(fresh, base.slice(heldAt + 1), entry))
      throw new HistoryChanged()
    return joinAfter(input, fresh, [])
  }

  if (isNewSummary(incoming[0], base)) {
    const when = entry.nativeProjection ? ' после прошлого переноса' : ''
    return joinAfter(input, incoming, [`источник сжал контекст${when}: ранняя часть беседы взята из общего архива`])
  }
  if (!entry.nativeProjection) {
    return joinByIds([], incoming, ['сайдкар не совпал с целевым стором, история восстановлена из схлопнутой копии'])
  }
  if (!tolerant) throw new HistoryChanged()
  const warning = 'история источника изменилась после прошлого переноса: продолжение взято из его текущей истории'
  return { ...joinAfter(input, incoming, [warning]), ownMessages: incoming }
}
