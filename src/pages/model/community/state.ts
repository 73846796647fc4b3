import { create } from 'zustand'
import { textOrEmpty } from '#shared/base'
import type {
  CommunityChat,
  CommunityMessage,
  CommunityProfile,
  OnlineMatch,
  RoomFrame,
  RoomItem,
  RoomSuggestion,
  RtFrame,
  RtStatus,
} from '#shared/online/community'
import { LOBBY_CHAT } from './names.ts'

export type ById<Item> = Readonly<Record<string, Item>>
type ByUser<Item> = Readonly<Record<number, Item>>

/** Words that came with a match, and when. */
interface Remark {
  text: string
  at: number
}

interface People {
  me: CommunityProfile | null
  profiles: ByUser<CommunityProfile>
  /** The users who are online; `work` is what they let others see of theirs. */
  presence: ByUser<{ status: string; work: unknown }>
}

interface Chats {
  chats: ById<CommunityChat>
  /** Ascending by `seq`. A chat has an entry once its history has come. */
  msgs: ById<readonly CommunityMessage[]>
  /** The chats without older messages. */
  full: ById<boolean>
  /** The chats whose history failed to come. */
  missed: ById<boolean>
  /** Who types where; it holds until `until`. */
  typing: ById<{ user: number; until: number }>
  activeChat: string
}

interface Matches {
  matches: ById<OnlineMatch>
  /** When each match was last stored. */
  matchAt: ById<number>
  matchNotes: ById<Remark>
  says: ById<Remark>
}

interface Rooms {
  rooms: ById<readonly RoomItem[]>
  frames: ById<RoomFrame & { owner: number; at: number }>
  suggestions: readonly RoomSuggestion[]
}

interface Community extends People, Chats, Matches, Rooms {
  status: RtStatus
  /** When the status came: its `retryInMs` counts from then. */
  statusAt: number
  /** The abilities that the service names. */
  caps: readonly string[]
}

/** What a user sees who has just come. */
export const NOTHING_YET: Omit<Community, 'status' | 'statusAt'> = {
  caps: [],
  me: null,
  profiles: {},
  presence: {},
  chats: {},
  msgs: {},
  full: {},
  missed: {},
  typing: {},
  activeChat: LOBBY_CHAT,
  matches: {},
  matchAt: {},
  matchNotes: {},
  says: {},
  rooms: {},
  frames: {},
  suggestions: [],
}

/** What is known of the community. One store, because whoever signs in as another user changes all of it at once. */
export const useCommunity = create<Community>(() => ({ status: { state: 'off' }, statusAt: 0, ...NOTHING_YET }))

/** What the frames that the service pushes change, by their type. */
export type FrameHandlers = Readonly<Record<string, (frame: RtFrame) => void>>

/** An entry by an id from outside, which may be the name of something that every object has. */
export const entryOf = <Item>(items: ById<Item>, id: unknown): Item | undefined =>
  Object.hasOwn(items, textOrEmpty(id)) ? items[textOrEmpty(id)] : undefined
