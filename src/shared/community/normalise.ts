import { objectOnly, objectOrEmpty, onlyObjects, onlyTexts, text, textOnly } from '#shared/forms'
import type { GameResult, Seat } from '#shared/games'
import type {
  ChatKind,
  CommunityAttachment,
  CommunityChat,
  CommunityMessage,
  CommunityProfile,
  MessageCard,
  OnlineMatch,
  PaneShare,
  RoomFrame,
  RoomItem,
  RoomSuggestion,
} from './records.ts'

// What the service says comes from strangers. Each record passes one of these at the door: a field of a wrong type is
// left out, and a record without its id is null.

type Values = Record<string, unknown>

/** Ids become keys of objects, so none may name what every object has. */
const idOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' && value.length <= 200 && !(value in {}) ? value : undefined

const userOf = (value: unknown): number => (Number.isSafeInteger(value) && Number(value) > 0 ? Number(value) : 0)
const countOf = (value: unknown): number => (Number.isFinite(value) ? Math.max(0, Math.floor(Number(value))) : 0)
const numberOnly = (value: unknown): number | undefined => (Number.isFinite(value) ? Number(value) : undefined)
const seatOnly = (value: unknown): Seat | null => (value === 0 || value === 1 ? value : null)

const pairOnly = (value: unknown): [number, number] | undefined =>
  Array.isArray(value) && value.length === 2 && value.every(Number.isFinite) ? [value[0], value[1]] : undefined

/** Reads each record of a list, without those that are none. */
export const each = <Item>(read: (value: unknown) => Item | null, values: unknown): Item[] =>
  Array.isArray(values) ? values.flatMap((value) => read(value) ?? []) : []

export function profileOf(value: unknown): CommunityProfile | null {
  const { id, nick, name, avatar, about } = objectOrEmpty(value)
  if (!userOf(id)) return null
  return {
    id: userOf(id),
    nick: textOnly(nick),
    name: textOnly(name),
    avatar: textOnly(avatar),
    about: textOnly(about),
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
    title: textOnly(given.title),
    about: textOnly(given.about),
    emoji: textOnly(given.emoji),
    muted: typeof given.muted === 'boolean' ? given.muted : undefined,
    seq: numberOnly(given.seq),
    readSeq: numberOnly(given.readSeq),
    peer: userOf(given.peer) || undefined,
    last: last && { seq: countOf(last.seq), author: userOf(last.author), text: text(last.text), at: countOf(last.at) },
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
  return known ? { id: known, name: text(name), mime: text(mime), size: countOf(size) } : null
}

const paneShareOf = ({ agent, title, status, host }: Values): PaneShare => ({
  agent: text(agent),
  title: text(title),
  status: text(status),
  host: textOnly(host),
})

function cardOf(value: unknown): MessageCard | undefined {
  const card = objectOrEmpty(value)
  const game = objectOnly(card.game)
  const work = objectOnly(card.work)
  const pane = objectOnly(card.pane)
  const bundle = objectOnly(card.bundle)
  if (card.kind === 'game' && game) {
    const { matchId, from } = game
    return { kind: 'game', game: { matchId: text(matchId), game: text(game.game), from: userOf(from), mode: 'pvp' } }
  }
  if (card.kind === 'work' && work) {
    return {
      kind: 'work',
      work: {
        project: textOnly(work.project),
        emoji: textOnly(work.emoji),
        agents: onlyObjects(work.agents).map(({ kind, status, title }) => ({
          kind: text(kind),
          status: text(status),
          title: textOnly(title),
        })),
        layout: onlyObjects(work.layout).map(({ x, y, w, h, kind }) => ({
          x: numberOnly(x),
          y: numberOnly(y),
          w: numberOnly(w),
          h: numberOnly(h),
          kind: textOnly(kind),
        })),
        note: textOnly(work.note),
        stack: onlyTexts(work.stack),
      },
    }
  }
  if (card.kind === 'pane' && pane) return { kind: 'pane', pane: paneShareOf(pane) }
  if (card.kind === 'skills' && bundle) {
    const items = onlyObjects(bundle.items).map(({ kind, name, source }) => ({
      kind: text(kind),
      name: text(name),
      source: text(source),
    }))
    return { kind: 'skills', bundle: { title: text(bundle.title), items } }
  }
  return undefined
}

const usersOf = (value: unknown): number[] => (Array.isArray(value) ? value.map(userOf).filter(Boolean) : [])

export function messageOf(value: unknown): CommunityMessage | null {
  const given = objectOrEmpty(value)
  const chat = idOf(given.chat)
  const id = idOf(given.id)
  const seq = countOf(given.seq)
  if (!chat || !id || !seq) return null
  const reactions = Object.entries(objectOrEmpty(given.reactions)).map(([emoji, users]) => [emoji, usersOf(users)])
  return {
    chat,
    id,
    seq,
    author: userOf(given.author),
    text: text(given.text),
    at: countOf(given.at),
    card: cardOf(given.card),
    attach: each(attachmentOf, given.attach),
    reactions: Object.fromEntries(reactions),
    replyTo: countOf(given.replyTo) || undefined,
    editedAt: countOf(given.editedAt) || undefined,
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
    note: textOnly(given.note),
    geom: { x: numberOnly(x) ?? 0, y: numberOnly(y) ?? 0, w: numberOnly(w) ?? 0, h: numberOnly(h) ?? 0 },
    live: given.live === true,
    owner: userOf(given.owner),
  }
}

export function roomFrameOf(value: unknown): RoomFrame | null {
  const { item, cols, rows, data, seq } = objectOrEmpty(value)
  const id = idOf(item)
  return id ? { item: id, cols: countOf(cols), rows: countOf(rows), data: text(data), seq: countOf(seq) } : null
}

export function suggestionOf(value: unknown): RoomSuggestion | null {
  const given = objectOrEmpty(value)
  const id = idOf(given.id)
  const room = idOf(given.room)
  const item = idOf(given.item)
  if (!id || !room || !item) return null
  const status = given.status === 'accepted' || given.status === 'declined' ? given.status : 'pending'
  return { id, room, item, from: userOf(given.from), text: text(given.text), status }
}

function resultOf(value: unknown): GameResult | null {
  const result = objectOnly(value)
  if (!result) return null
  return { winner: seatOnly(result.winner), draw: result.draw === true, reason: text(result.reason) }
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
    game: text(given.game),
    seats: onlyObjects(given.seats).map(({ user, agent }) => {
      const program = objectOnly(agent)
      return { user: userOf(user), ...(program && { agent: { name: text(program.name) } }) }
    }),
    status: text(given.status),
    turn: seatOnly(given.turn),
    moves: countOf(given.moves),
    view: given.view,
    legal: Array.isArray(given.legal) ? onlyTexts(given.legal) : undefined,
    last: textOnly(given.last),
    history: Array.isArray(given.history) ? onlyTexts(given.history) : undefined,
    result: resultOf(given.result),
    offer: kind && by !== null ? { kind, by } : null,
    tc: tc ? { base: countOf(tc.base), inc: countOf(tc.inc) } : null,
    clock: left ? { left, running: seatOnly(clock?.running) } : null,
    elo: pairOnly(given.elo),
    delta: pairOnly(given.delta),
    rated: given.rated === true,
    ratingKey: textOnly(given.ratingKey),
    describe: textOnly(given.describe),
    startedAt: numberOnly(given.startedAt),
    updatedAt: numberOnly(given.updatedAt),
    finishedAt: numberOnly(given.finishedAt),
  }
}
