import { numberOnly, objectOnly, objectOrEmpty, onlyObjects, onlyTexts, textOnly, textOrEmpty } from '#shared/base'
import type { GameResult, Seat } from '#shared/online/games'
import type {
  ArenaEntry,
  ChatKind,
  CommunityAttachment,
  CommunityChat,
  CommunityMessage,
  CommunityProfile,
  MessageCard,
  OnlineMatch,
  OnlineRatingCard,
  PaneShare,
  RoomFrame,
  RoomItem,
  RoomSuggestion,
} from './records.ts'

// What the service says comes from strangers. Each record passes one of these at the door: a field of a wrong type is
// left out, a text or list that no view could draw is cut, and a record without its id is null.

type Values = Record<string, unknown>

/** Ids become keys of objects, so none may name what every object has; half an emoji cannot stand in an address. */
const idOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' && value.length <= 200 && !(value in {}) && value.isWellFormed()
    ? value
    : undefined

/** 0 for what is no user. */
export const userOf = (value: unknown): number => (Number.isSafeInteger(value) && Number(value) > 0 ? Number(value) : 0)
export const countOf = (value: unknown): number => (Number.isFinite(value) ? Math.max(0, Math.floor(Number(value))) : 0)
/** Beyond this a moment is no date, and writing it out would throw. */
const LAST_MOMENT = 8.64e15
const momentOf = (value: unknown): number => Math.min(countOf(value), LAST_MOMENT)
const momentOnly = (value: unknown): number | undefined => (Number.isFinite(value) ? momentOf(value) : undefined)

/** Names and titles, and what is written about them. Users may type less. */
const LONGEST_LINE = 300
/** A message or suggestion. */
const LONGEST_TEXT = 16_000
/** The text of a live screen. */
const LONGEST_SCREEN = 60_000
/** Some emoji are made of several characters. */
const LONGEST_EMOJI = 32
const MOST_ENTRIES = 50

export const lineOf = (value: unknown): string => textOrEmpty(value).slice(0, LONGEST_LINE)
const lineOnly = (value: unknown): string | undefined => textOnly(value)?.slice(0, LONGEST_LINE)
const emojiOnly = (value: unknown): string | undefined => textOnly(value)?.slice(0, LONGEST_EMOJI)
const entriesOf = (value: unknown): Values[] => (Array.isArray(value) ? onlyObjects(value.slice(0, MOST_ENTRIES)) : [])
const seatOnly = (value: unknown): Seat | null => (value === 0 || value === 1 ? value : null)

const pairOnly = (value: unknown): [number, number] | undefined =>
  Array.isArray(value) && value.length === 2 && value.every(Number.isFinite) ? [value[0], value[1]] : undefined

/** No user has so many chats, and no view draws more. */
const MOST_RECORDS = 10_000

/** Reads each record of a list, without those that are none. */
export const each = <Item>(read: (value: unknown) => Item | null, values: unknown): Item[] =>
  Array.isArray(values) ? values.slice(0, MOST_RECORDS).flatMap((value) => read(value) ?? []) : []

export function profileOf(value: unknown): CommunityProfile | null {
  const { id, nick, name, avatar, about } = objectOrEmpty(value)
  if (!userOf(id)) return null
  return {
    id: userOf(id),
    nick: lineOnly(nick),
    name: lineOnly(name),
    avatar: emojiOnly(avatar),
    about: lineOnly(about),
  }
}

const KINDS: readonly ChatKind[] = ['public', 'dm', 'group', 'channel', 'room']

/** With only the fields that were sent: a change of a chat names no others. */
export function chatFieldsOf(value: unknown): (Partial<CommunityChat> & { id: string }) | null {
  const given = objectOrEmpty(value)
  const id = idOf(given.id)
  if (!id) return null
  const last = objectOnly(given.last)
  const fields: Partial<CommunityChat> = {
    kind: KINDS.find((kind) => kind === given.kind),
    title: lineOnly(given.title),
    about: lineOnly(given.about),
    emoji: emojiOnly(given.emoji),
    muted: typeof given.muted === 'boolean' ? given.muted : undefined,
    seq: numberOnly(given.seq),
    readSeq: numberOnly(given.readSeq),
    peer: userOf(given.peer) || undefined,
    last: last && {
      seq: countOf(last.seq),
      author: userOf(last.author),
      text: lineOf(last.text),
      at: momentOf(last.at),
    },
    members: numberOnly(given.members),
    role: textOnly(given.role),
  }
  return { ...Object.fromEntries(Object.entries(fields).filter(([, field]) => field !== undefined)), id }
}

export function chatOf(value: unknown): CommunityChat | null {
  const fields = chatFieldsOf(value)
  return fields && { kind: 'group', title: '', seq: 0, readSeq: 0, ...fields }
}

function attachmentOf(value: unknown): CommunityAttachment | null {
  const { id, name, mime, size } = objectOrEmpty(value)
  const known = idOf(id)
  return known ? { id: known, name: lineOf(name), mime: lineOf(mime), size: countOf(size) } : null
}

const paneShareOf = ({ agent, title, status, host }: Values): PaneShare => ({
  agent: lineOf(agent),
  title: lineOf(title),
  status: lineOf(status),
  host: lineOnly(host),
})

function cardOf(value: unknown): MessageCard | undefined {
  const card = objectOnly(value)
  if (!card) return undefined
  const [game, work, pane, bundle] = [card.game, card.work, card.pane, card.bundle].map(objectOnly)
  if (card.kind === 'work' && work) {
    return {
      kind: 'work',
      work: {
        project: lineOnly(work.project),
        emoji: emojiOnly(work.emoji),
        agents: entriesOf(work.agents).map(({ kind, status, title }) => ({
          kind: lineOf(kind),
          status: lineOf(status),
          title: lineOnly(title),
        })),
        layout: entriesOf(work.layout).map(({ x, y, w, h, kind }) => ({
          x: numberOnly(x),
          y: numberOnly(y),
          w: numberOnly(w),
          h: numberOnly(h),
          kind: lineOnly(kind),
        })),
        note: lineOnly(work.note),
        stack: onlyTexts(work.stack).slice(0, MOST_ENTRIES).map(lineOf),
      },
    }
  }
  if (card.kind === 'pane' && pane) return { kind: 'pane', pane: paneShareOf(pane) }
  if (card.kind === 'skills' && bundle) {
    const items = entriesOf(bundle.items).map(({ kind, name, source }) => ({
      kind: lineOf(kind),
      name: lineOf(name),
      source: lineOf(source),
    }))
    return { kind: 'skills', bundle: { title: lineOf(bundle.title), items } }
  }
  if (!game) return { kind: 'unknown' }
  return {
    kind: 'game',
    game: { matchId: lineOf(game.matchId), game: lineOf(game.game), from: userOf(game.from), mode: 'pvp' },
  }
}

const usersOf = (value: unknown): number[] => (Array.isArray(value) ? value.map(userOf).filter(Boolean) : [])

export function messageOf(value: unknown): CommunityMessage | null {
  const given = objectOrEmpty(value)
  const chat = idOf(given.chat)
  const id = idOf(given.id)
  const seq = countOf(given.seq)
  if (!chat || !id || !seq) return null
  const reactions = Object.entries(objectOrEmpty(given.reactions))
    .filter(([emoji]) => emoji.length <= LONGEST_EMOJI)
    .slice(0, MOST_ENTRIES)
    .map(([emoji, users]) => [emoji, usersOf(users)])
  return {
    chat,
    id,
    seq,
    author: userOf(given.author),
    text: textOrEmpty(given.text).slice(0, LONGEST_TEXT),
    at: momentOf(given.at),
    card: cardOf(given.card),
    attach: each(attachmentOf, given.attach).slice(0, MOST_ENTRIES),
    reactions: Object.fromEntries(reactions),
    replyTo: countOf(given.replyTo) || undefined,
    editedAt: momentOf(given.editedAt) || undefined,
    deleted: given.deleted === true,
    byAgent: given.byAgent === true,
  }
}

export function roomItemOf(value: unknown): RoomItem | null {
  const given = objectOrEmpty(value)
  const id = idOf(given.id)
  const room = idOf(given.room)
  if (!id || !room) return null
  const { x, y, w, h } = objectOrEmpty(given.geom)
  const pane = objectOnly(given.pane)
  return {
    id,
    room,
    kind: given.kind === 'note' ? 'note' : 'pane',
    pane: pane && paneShareOf(pane),
    note: textOnly(given.note)?.slice(0, LONGEST_TEXT),
    geom: { x: numberOnly(x) ?? 0, y: numberOnly(y) ?? 0, w: numberOnly(w) ?? 0, h: numberOnly(h) ?? 0 },
    live: given.live === true,
    owner: userOf(given.owner),
  }
}

export function roomFrameOf(value: unknown): RoomFrame | null {
  const { item, cols, rows, data, seq } = objectOrEmpty(value)
  const id = idOf(item)
  if (!id) return null
  const shown = textOrEmpty(data).slice(0, LONGEST_SCREEN)
  return { item: id, cols: countOf(cols), rows: countOf(rows), data: shown, seq: countOf(seq) }
}

export function suggestionOf(value: unknown): RoomSuggestion | null {
  const given = objectOrEmpty(value)
  const id = idOf(given.id)
  const room = idOf(given.room)
  const item = idOf(given.item)
  if (!id || !room || !item) return null
  const status = given.status === 'accepted' || given.status === 'declined' ? given.status : 'pending'
  return { id, room, item, from: userOf(given.from), text: textOrEmpty(given.text).slice(0, LONGEST_TEXT), status }
}

/** Longer than any game, and what a list of moves can still draw. */
const MOST_MOVES = 10_000
const movesOnly = (value: unknown): string[] | undefined =>
  Array.isArray(value) ? onlyTexts(value.slice(0, MOST_MOVES)).map(lineOf) : undefined

function resultOf(value: unknown): GameResult | null {
  const result = objectOnly(value)
  if (!result) return null
  return { winner: seatOnly(result.winner), draw: result.draw === true, reason: lineOf(result.reason) }
}

/** The `view` stays as it came: only the rules of its game can tell whether it is a position. */
export function matchOf(value: unknown): OnlineMatch | null {
  const given = objectOrEmpty(value)
  const id = idOf(given.id)
  if (!id || !Array.isArray(given.seats)) return null
  const offer = objectOnly(given.offer)
  const by = seatOnly(offer?.by)
  const kind = offer?.kind === 'draw' || offer?.kind === 'takeback' ? offer.kind : undefined
  const tc = objectOnly(given.tc)
  const clock = objectOnly(given.clock)
  const left = pairOnly(clock?.left)
  return {
    id,
    game: lineOf(given.game),
    seats: entriesOf(given.seats).map(({ user, agent }) => {
      const program = objectOnly(agent)
      return { user: userOf(user), ...(program && { agent: { name: lineOf(program.name) } }) }
    }),
    status: lineOf(given.status),
    turn: seatOnly(given.turn),
    moves: countOf(given.moves),
    view: given.view,
    legal: movesOnly(given.legal),
    last: lineOnly(given.last),
    history: movesOnly(given.history),
    result: resultOf(given.result),
    offer: kind && by !== null ? { kind, by } : null,
    tc: tc ? { base: countOf(tc.base), inc: countOf(tc.inc) } : null,
    clock: left ? { left, running: seatOnly(clock?.running) } : null,
    elo: pairOnly(given.elo),
    delta: pairOnly(given.delta),
    rated: given.rated === true,
    ratingKey: lineOnly(given.ratingKey),
    describe: textOnly(given.describe),
    startedAt: momentOnly(given.startedAt),
    updatedAt: momentOnly(given.updatedAt),
    finishedAt: momentOnly(given.finishedAt),
  }
}

export function arenaEntryOf(value: unknown): ArenaEntry | null {
  const { user, nick, avatar, elo } = objectOrEmpty(value)
  if (!userOf(user)) return null
  return { user: userOf(user), nick: lineOnly(nick), avatar: emojiOnly(avatar), elo: countOf(elo) }
}

export function ratingCardOf(value: unknown): OnlineRatingCard {
  const { ratings, log } = objectOrEmpty(value)
  return {
    ratings: each((rating) => {
      const { key, elo, games, wins, draws, losses, best } = objectOrEmpty(rating)
      const known = idOf(key)
      const counts = { games: countOf(games), wins: countOf(wins), draws: countOf(draws), losses: countOf(losses) }
      return known ? { key: known, elo: countOf(elo), ...counts, best: countOf(best) } : null
    }, ratings),
    log: each((entry) => {
      const { key, at, elo, delta } = objectOrEmpty(entry)
      const known = idOf(key)
      return known ? { key: known, at: momentOf(at), elo: countOf(elo), delta: numberOnly(delta) ?? 0 } : null
    }, log),
  }
}
