import type { GameResult, Seat } from '#shared/online/games'
import type { WorkCard } from '#shared/secrets'

// Users are positive whole numbers; chats, messages, items, suggestions and matches have texts for ids.

export interface RtStatus {
  state: 'off' | 'connecting' | 'signin' | 'online' | 'offline'
  /** For the user. */
  reason?: string
  /** Until the next attempt by itself. */
  retryInMs?: number
  /** While online: the address of the socket. */
  server?: string
}

export interface CommunityProfile {
  id: number
  nick?: string
  name?: string
  /** An emoji. */
  avatar?: string
  about?: string
}

export type ChatKind = 'public' | 'dm' | 'group' | 'channel' | 'room'

export interface CommunityChat {
  id: string
  kind: ChatKind
  title: string
  about?: string
  emoji?: string
  muted?: boolean
  /** The number of the last message. */
  seq: number
  /** How far the user has read. */
  readSeq: number
  /** The other user of a "dm". */
  peer?: number
  /** The last message in short. */
  last?: { seq: number; author: number; text: string; at: number }
  members?: number
  /** Present when the user is a member. */
  role?: string
}

export interface CommunityAttachment {
  id: string
  name: string
  mime: string
  size: number
}

export interface PaneShare {
  agent: string
  title: string
  status: string
  host?: string
}

export type MessageCard =
  | { kind: 'game'; game: { matchId: string; game: string; from: number; mode: 'pvp' } }
  | { kind: 'work'; work: WorkCard }
  | { kind: 'pane'; pane: PaneShare }
  /** Of a newer version, or not as it should be. */
  | { kind: 'unknown' }
  | { kind: 'skills'; bundle: { title: string; items: { kind: string; name: string; source: string }[] } }

export interface CommunityMessage {
  chat: string
  /** Grows within its chat. */
  seq: number
  /** Given by the sender. */
  id: string
  author: number
  text: string
  at: number
  card?: MessageCard
  attach?: CommunityAttachment[]
  /** Who gave which emoji. */
  reactions?: Record<string, number[]>
  /** The number of the message that is answered. */
  replyTo?: number
  editedAt?: number
  deleted?: boolean
  /** An agent wrote it for the user. */
  byAgent?: boolean
}

export interface RoomItem {
  id: string
  room: string
  kind: 'pane' | 'note'
  pane?: PaneShare
  note?: string
  /** In pixels of the room's canvas. */
  geom: { x: number; y: number; w: number; h: number }
  /** The owner shows the pane's screen. */
  live?: boolean
  owner: number
}

export interface RoomFrame {
  item: string
  cols: number
  rows: number
  data: string
  seq: number
}

export interface RoomSuggestion {
  id: string
  room: string
  item: string
  from: number
  text: string
  status: 'pending' | 'accepted' | 'declined'
}

export type MatchOffer = 'draw' | 'takeback'

export interface OnlineMatch {
  id: string
  game: string
  /** The creator's seat comes first. */
  seats: { user: number; agent?: { name: string } }[]
  /** "waiting", "playing", "finished", "aborted" or whatever else the service says. */
  status: string
  turn: Seat | null
  /** How many moves were made. */
  moves: number
  /** The position as the user's seat may see it. */
  view: unknown
  legal?: string[]
  last?: string
  history?: string[]
  result?: GameResult | null
  offer?: { kind: MatchOffer; by: Seat } | null
  /** In seconds. */
  tc?: { base: number; inc: number } | null
  /** In milliseconds. */
  clock?: { left: [number, number]; running: Seat | null } | null
  elo?: [number, number]
  delta?: [number, number]
  rated?: boolean
  ratingKey?: string
  /** The position in words, for agents. */
  describe?: string
  startedAt?: number
  updatedAt?: number
  finishedAt?: number
}

/** A row of a game's leader board. */
export interface ArenaEntry {
  user: number
  nick?: string
  /** An emoji. */
  avatar?: string
  elo: number
}

export interface OnlineRating {
  /** The game's id, a colon and the speed: "chess:blitz". */
  key: string
  elo: number
  games: number
  wins: number
  draws: number
  losses: number
  best: number
}

/** The user's ratings against people. */
export interface OnlineRatingCard {
  ratings: OnlineRating[]
  /** One entry for each rated game, oldest first: the rating after it, and its change. */
  log: { key: string; at: number; elo: number; delta: number }[]
}

export interface RtUploadInput {
  name: string
  mime: string
  data: Uint8Array
}

export interface RtLiveInput {
  room: string
  item: string
  paneId: string
  on: boolean
}
