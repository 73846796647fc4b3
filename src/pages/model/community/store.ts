import { create } from 'zustand'
import { isPopoutWindow } from '#pages/kit/system'
import { showCodeScreen } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import { objectOrEmpty, onlyTexts, textOrEmpty, without } from '#shared/base'
import {
  type CommunityChat,
  type CommunityMessage,
  type CommunityProfile,
  chatFieldsOf,
  chatOf,
  countOf,
  each,
  lineOf,
  type MessageCard,
  matchOf,
  messageOf,
  type OnlineMatch,
  profileOf,
  type RoomFrame,
  type RoomItem,
  type RoomSuggestion,
  type RtFrame,
  type RtStatus,
  roomFrameOf,
  roomItemOf,
  suggestionOf,
  userOf,
} from '#shared/online/community'
import { LOBBY_CHAT } from './names.ts'
import { hasCommunity, rt } from './request.ts'

export interface CommunityPresence {
  status: string
  /** What the user lets others see of the work. */
  work: unknown
}

/** Words that came with a match, and when. */
interface Remark {
  text: string
  at: number
}

type ById<Item> = Readonly<Record<string, Item>>
type ByUser<Item> = Readonly<Record<number, Item>>

interface CommunityState {
  status: RtStatus
  me: CommunityProfile | null
  chats: ById<CommunityChat>
  /** Ascending by `seq`. A chat has an entry once its history has come. */
  msgs: ById<readonly CommunityMessage[]>
  /** The chats without older messages. */
  full: ById<boolean>
  /** The chats whose history failed to come. */
  missed: ById<boolean>
  profiles: ByUser<CommunityProfile>
  /** The users who are online. */
  presence: ByUser<CommunityPresence>
  /** Who types where; it holds until `until`. */
  typing: ById<{ user: number; until: number }>
  activeChat: string
  matches: ById<OnlineMatch>
  /** When each match was last stored. */
  matchAt: ById<number>
  matchNotes: ById<Remark>
  /** What the service can do. */
  caps: readonly string[]
  says: ById<Remark>
  rooms: ById<readonly RoomItem[]>
  frames: ById<RoomFrame & { owner: number; at: number }>
  suggestions: readonly RoomSuggestion[]
}

export interface MessageExtra {
  /** Of a message that is sent once more: the service knows it by that. */
  id?: string
  replyTo?: number
  card?: MessageCard
  attach?: string[]
}

interface Community extends CommunityState {
  /** Follows the service; returns the function that ends it. */
  init(): () => void
  apply(frame: RtFrame): void
  openChat(chatId: string): Promise<void>
  /** Rejects with the reason. */
  loadOlder(chatId: string): Promise<void>
  /** Rejects with the reason. A message written offline resolves once it has arrived. */
  send(chatId: string, text: string, extra?: MessageExtra): Promise<void>
  markRead(chatId: string): void
  /** A view shows the chat: what arrives there is read while the window has the focus. Returns what ends it. */
  look(chatId: string): () => void
  ensureProfiles(userIds: readonly number[]): void
  unread(): number
}

const PAGE = 50
const TYPING_MS = 4_000
const PROFILES_AT_ONCE = 200
/** So that the ids of many frames go into one request. */
const PROFILES_AFTER_MS = 60

/** The later of two messages with the same number wins. */
function mergeMsgs(current: readonly CommunityMessage[], added: readonly CommunityMessage[]) {
  const last = current.at(-1)?.seq ?? 0
  // The usual case: new messages after all others.
  if (added.length === 1 && added[0]!.seq > last) return [...current, added[0]!]
  const bySeq = new Map([...current, ...added].map((message) => [message.seq, message]))
  return [...bySeq.values()].sort((one, other) => one.seq - other.seq)
}

const byId = <Item extends { id: string | number }>(items: readonly Item[]) =>
  Object.fromEntries(items.map((item) => [item.id, item]))

const replaced = <Item extends { id: string }>(items: readonly Item[] = [], item: Item) => [
  ...items.filter(({ id }) => id !== item.id),
  item,
]

const isCounted = ({ kind, muted }: CommunityChat) => !muted && kind !== 'public' && kind !== 'channel'

export const countUnread = (chats: ById<CommunityChat>): number =>
  Object.values(chats)
    .filter(isCounted)
    .reduce((sum, { seq, readSeq }) => sum + Math.max(0, seq - readSeq), 0)

/** What the service names may be the name of something that every object has. */
const find = <Item>(items: ById<Item>, id: unknown): Item | undefined =>
  Object.hasOwn(items, textOrEmpty(id)) ? items[textOrEmpty(id)] : undefined

const ignored = () => {}

/** What a user sees who has just come. */
const NOTHING_YET: Omit<CommunityState, 'status'> = {
  me: null,
  chats: {},
  msgs: {},
  full: {},
  missed: {},
  profiles: {},
  presence: {},
  typing: {},
  activeChat: LOBBY_CHAT,
  matches: {},
  matchAt: {},
  matchNotes: {},
  caps: [],
  says: {},
  rooms: {},
  frames: {},
  suggestions: [],
}

export const useCommunity = create<Community>((set, get) => {
  /** Messages that arrive while the history of their chat is on its way. */
  const arriving = new Map<string, CommunityMessage[]>()
  /** How many views show a chat. */
  const views = new Map<string, number>()
  const pendingProfiles = new Set<number>()
  let willAskForProfiles = false
  let follows = false

  function addMessages(chat: string, added: readonly CommunityMessage[]) {
    set(({ msgs }) => ({ msgs: { ...msgs, [chat]: mergeMsgs(msgs[chat] ?? [], added) } }))
  }

  async function loadPage(chat: string, before?: number) {
    const page = each(messageOf, await rt({ t: 'history', chat, limit: PAGE, ...(before && { before }) }))
    addMessages(chat, [...page, ...(arriving.get(chat) ?? [])])
    if (page.length < PAGE) set(({ full }) => ({ full: { ...full, [chat]: true } }))
    get().ensureProfiles(page.map(({ author }) => author))
  }

  async function loadHistory(chat: string) {
    if (get().msgs[chat] || arriving.has(chat)) return
    arriving.set(chat, [])
    set(({ missed }) => ({ missed: without(missed, chat) }))
    try {
      await loadPage(chat)
    } catch {
      // It is asked for again when the service is back.
      set(({ missed }) => ({ missed: { ...missed, [chat]: true } }))
    } finally {
      arriving.delete(chat)
    }
  }

  async function askForProfiles() {
    willAskForProfiles = false
    const users = [...pendingProfiles].slice(0, PROFILES_AT_ONCE)
    for (const user of users) pendingProfiles.delete(user)
    const profiles = each(profileOf, await rt({ t: 'profile.get', users }).catch(() => []))
    if (profiles.length > 0) set((state) => ({ profiles: { ...state.profiles, ...byId(profiles) } }))
  }

  async function askWhoIsOnline() {
    const entries = await rt<unknown>({ t: 'online' }).catch(() => [])
    const present = each((entry) => {
      const { profile, status, work } = objectOrEmpty(entry)
      const user = profileOf(profile)
      return user && { user, status: lineOf(status), work: work ?? null }
    }, entries)
    set((state) => ({
      profiles: { ...state.profiles, ...byId(present.map(({ user }) => user)) },
      presence: {
        ...state.presence,
        ...Object.fromEntries(present.map(({ user, status, work }) => [user.id, { status, work }])),
      },
    }))
  }

  const readSeen = () => [...views.keys()].forEach(get().markRead)

  const markChat = (chat: string, readSeq: number) => {
    void rt({ t: 'read', chat, seq: readSeq }).catch(ignored)
  }

  function onMessage(message: CommunityMessage) {
    const { chats, msgs, me, typing, ensureProfiles } = get()
    const chat = chats[message.chat]
    const isMine = message.author === me?.id
    const isSeen = views.has(message.chat) && document.hasFocus()
    arriving.get(message.chat)?.push(message)
    if (msgs[message.chat]) addMessages(message.chat, [message])
    if (typing[message.chat]?.user === message.author) {
      set({ typing: { ...typing, [message.chat]: { user: 0, until: 0 } } })
    }
    ensureProfiles([message.author])
    if (!chat) return
    // After a pause older ones follow what the welcome has told already.
    const seq = Math.max(chat.seq, message.seq)
    const { author, at } = message
    const last = message.seq === seq ? { seq, author, text: message.text, at } : chat.last
    const readSeq = isMine || isSeen ? Math.max(message.seq, chat.readSeq) : chat.readSeq
    set({ chats: { ...chats, [chat.id]: { ...chat, seq, last, readSeq } } })
    if (isSeen && !isMine) markChat(chat.id, seq)
  }

  /** What each pushed frame changes; any other type changes nothing. */
  const onFrame: Record<string, (frame: RtFrame) => void> = {
    welcome({ me: given, chats: listed, caps }) {
      const me = profileOf(given)
      const chats = each(chatOf, listed)
      const before = get().me
      if (before && before.id !== me?.id) set(NOTHING_YET)
      set((state) => ({
        me,
        chats: byId(chats),
        caps: onlyTexts(caps),
        profiles: me ? { ...state.profiles, [me.id]: me } : state.profiles,
      }))
      if (document.hasFocus()) readSeen()
      get().ensureProfiles(chats.flatMap(({ peer, last }) => [peer ?? 0, last?.author ?? 0]))
      void askWhoIsOnline()
    },
    msg({ msg }) {
      const message = messageOf(msg)
      if (message) onMessage(message)
    },
    'msg.update'({ msg }) {
      const message = messageOf(msg)
      if (message && get().msgs[message.chat]) addMessages(message.chat, [message])
    },
    chat({ chat }) {
      const fields = chatFieldsOf(chat)
      if (!fields) return
      set(({ chats }) => ({
        chats: { ...chats, [fields.id]: { ...(chats[fields.id] ?? chatOf(fields)!), ...fields } },
      }))
      get().ensureProfiles([fields.peer ?? 0])
    },
    'chat.gone'({ chat }) {
      const id = textOrEmpty(chat)
      set(({ chats, activeChat }) => ({
        chats: without(chats, id),
        activeChat: activeChat === id ? LOBBY_CHAT : activeChat,
      }))
    },
    read({ chat, user, seq }) {
      const { me, chats } = get()
      const known = find(chats, chat)
      if (!known || user !== me?.id) return
      set({ chats: { ...chats, [known.id]: { ...known, readSeq: countOf(seq) } } })
    },
    typing({ chat, user }) {
      set(({ typing }) => ({
        typing: { ...typing, [textOrEmpty(chat)]: { user: userOf(user), until: Date.now() + TYPING_MS } },
      }))
      get().ensureProfiles([userOf(user)])
    },
    presence({ user, status, work }) {
      const id = userOf(user)
      if (!id) return
      if (status === 'offline') set(({ presence }) => ({ presence: without(presence, id) }))
      else {
        set(({ presence }) => ({
          presence: { ...presence, [id]: { status: lineOf(status), work: work ?? null } },
        }))
        get().ensureProfiles([id])
      }
    },
    profile({ profile: given }) {
      const profile = profileOf(given)
      if (!profile) return
      set(({ profiles, me }) => ({
        profiles: { ...profiles, [profile.id]: profile },
        me: me?.id === profile.id ? profile : me,
      }))
    },
    match({ match: given, say, note }) {
      const match = matchOf(given)
      if (!match) return
      putMatch(match)
      const at = Date.now()
      const said = lineOf(objectOrEmpty(say).text)
      if (said) set(({ says }) => ({ says: { ...says, [match.id]: { text: said, at } } }))
      if (note) set(({ matchNotes }) => ({ matchNotes: { ...matchNotes, [match.id]: { text: lineOf(note), at } } }))
    },
    'room.item'({ item: given }) {
      const item = roomItemOf(given)
      if (item) set(({ rooms }) => ({ rooms: { ...rooms, [item.room]: replaced(rooms[item.room], item) } }))
    },
    'room.item.gone'({ room, item }) {
      set(({ rooms }) => ({
        rooms: { ...rooms, [textOrEmpty(room)]: (find(rooms, room) ?? []).filter(({ id }) => id !== item) },
      }))
    },
    'room.frame'({ frame: given, owner }) {
      const frame = roomFrameOf(given)
      if (!frame) return
      set(({ frames }) => ({
        frames: { ...frames, [frame.item]: { ...frame, owner: userOf(owner), at: Date.now() } },
      }))
    },
    'room.suggestion'({ suggestion: given }) {
      const suggestion = suggestionOf(given)
      if (!suggestion) return
      set(({ suggestions }) => ({ suggestions: replaced(suggestions, suggestion) }))
      get().ensureProfiles([suggestion.from])
    },
  }

  function onStatus(status: RtStatus) {
    // Whoever signs out leaves nothing for the next one to read, and what is switched off takes no messages.
    set(status.state === 'signin' || status.state === 'off' ? { ...NOTHING_YET, status } : { status })
    if (status.state === 'online') for (const chat of Object.keys(get().missed)) void loadHistory(chat)
  }

  return {
    status: { state: 'off' },
    ...NOTHING_YET,

    init() {
      if (!hasCommunity() || follows) return ignored
      follows = true
      const { apply, openChat } = get()
      window.addEventListener('focus', readSeen)
      const ends = [
        yelto.onRtStatus?.(onStatus),
        yelto.onRtEvent?.(apply),
        // Only the main window has the screen that a clicked notice opens.
        isPopoutWindow()
          ? undefined
          : yelto.onRtOpenChat?.((chatId) => {
              showCodeScreen()
              useStore.getState().openMessenger()
              void openChat(chatId)
            }),
      ]
      void yelto.rtStatus?.().then(onStatus, ignored)
      return () => {
        follows = false
        window.removeEventListener('focus', readSeen)
        for (const end of ends) end?.()
      }
    },
    apply(frame) {
      if (Object.hasOwn(onFrame, frame.t)) onFrame[frame.t]!(frame)
    },
    async openChat(chatId) {
      set({ activeChat: chatId })
      await loadHistory(chatId)
      get().markRead(chatId)
    },
    async loadOlder(chatId) {
      const { full, msgs } = get()
      const oldest = msgs[chatId]?.[0]
      if (oldest && !full[chatId]) await loadPage(chatId, oldest.seq)
    },
    async send(chat, message, { id = crypto.randomUUID(), ...extra } = {}) {
      await rt({ t: 'send', chat, id, text: message, ...extra })
    },
    markRead(chatId) {
      const { chats } = get()
      const chat = chats[chatId]
      if (!chat || chat.readSeq >= chat.seq) return
      set({ chats: { ...chats, [chatId]: { ...chat, readSeq: chat.seq } } })
      markChat(chatId, chat.seq)
    },
    look(chatId) {
      views.set(chatId, (views.get(chatId) ?? 0) + 1)
      if (document.hasFocus()) get().markRead(chatId)
      return () => {
        const others = views.get(chatId)! - 1
        if (others > 0) views.set(chatId, others)
        else views.delete(chatId)
      }
    },
    ensureProfiles(userIds) {
      const { profiles } = get()
      for (const id of userIds) if (id > 0 && !profiles[id]) pendingProfiles.add(id)
      if (pendingProfiles.size === 0 || willAskForProfiles) return
      willAskForProfiles = true
      setTimeout(() => void askForProfiles(), PROFILES_AFTER_MS)
    },
    unread: () => countUnread(get().chats),
  }
})

export function putMatch(match: OnlineMatch) {
  const known = useCommunity.getState().matches[match.id]
  // The answer to the user's move may arrive after the opponent's next one.
  if (known?.updatedAt && match.updatedAt && match.updatedAt < known.updatedAt) return
  useCommunity.setState(({ matches, matchAt }) => ({
    matches: { ...matches, [match.id]: match },
    matchAt: { ...matchAt, [match.id]: Date.now() },
  }))
  useCommunity.getState().ensureProfiles(match.seats.map(({ user }) => user))
}

/** The service knows clocks, offers and ratings. */
export const gamesV2 = (): boolean => useCommunity.getState().caps.includes('games.v2')

/** Keeps what a request answered about a chat. */
export function putChat(value: unknown): CommunityChat | null {
  const chat = chatOf(value)
  if (chat) useCommunity.getState().apply({ t: 'chat', chat: value })
  return chat
}

/** Rejects with the reason. */
export async function openDm(user: number): Promise<void> {
  const { chats, activeChat, openChat } = useCommunity.getState()
  const known = Object.values(chats).find(({ kind, peer }) => kind === 'dm' && peer === user)
  if (known) return openChat(known.id)
  // Until the service has answered no chat is open: what is meant for one person must not reach the chat before.
  useCommunity.setState({ activeChat: '' })
  try {
    const chat = putChat(await rt({ t: 'dm.open', user }))
    if (chat && !useCommunity.getState().activeChat) await openChat(chat.id)
  } finally {
    if (!useCommunity.getState().activeChat) useCommunity.setState({ activeChat })
  }
}
