import { textOrEmpty, without } from '#shared/base'
import {
  type CommunityChat,
  type CommunityMessage,
  chatFieldsOf,
  chatOf,
  countOf,
  each,
  type MessageCard,
  messageOf,
  userOf,
} from '#shared/online/community'
import { LOBBY_CHAT } from './names.ts'
import { ensureProfiles } from './people.ts'
import { rt } from './request.ts'
import { type ById, entryOf, type FrameHandlers, useCommunity } from './state.ts'

export interface MessageExtra {
  /** Of a message that is sent once more: the service knows it by that. */
  id?: string
  replyTo?: number
  card?: MessageCard
  attach?: string[]
}

const PAGE = 50
const TYPING_MS = 4_000

const { getState: get, setState: set } = useCommunity

/** Messages that arrive or are changed while the history of their chat is on its way. */
const arriving = new Map<string, CommunityMessage[]>()
/** Chats in which messages may have been changed or taken back without a connection: no frame tells of that later. */
const stale = new Set<string>()
/** How many views show a chat. */
const views = new Map<string, number>()

const isCounted = ({ kind, muted }: CommunityChat) => !muted && kind !== 'public' && kind !== 'channel'

export const countUnread = (chats: ById<CommunityChat>): number =>
  Object.values(chats)
    .filter(isCounted)
    .reduce((sum, { seq, readSeq }) => sum + Math.max(0, seq - readSeq), 0)

/** The later of two messages with the same number wins. */
function mergeMsgs(current: readonly CommunityMessage[], added: readonly CommunityMessage[]) {
  const last = current.at(-1)?.seq ?? 0
  // The usual case: new messages after all others.
  if (added.length === 1 && added[0]!.seq > last) return [...current, added[0]!]
  const bySeq = new Map([...current, ...added].map((message) => [message.seq, message]))
  return [...bySeq.values()].sort((one, other) => one.seq - other.seq)
}

const inShort = ({ seq, author, text, at, deleted }: CommunityMessage) => ({
  seq,
  author,
  text: deleted ? 'удалено' : text,
  at,
})

/** The list of chats shows the last message too: nobody shall go on reading there what its author has taken back. */
function renewLast(message: CommunityMessage) {
  const { chats } = get()
  const chat = chats[message.chat]
  if (chat?.last?.seq === message.seq) set({ chats: { ...chats, [chat.id]: { ...chat, last: inShort(message) } } })
}

function addMessages(chat: string, added: readonly CommunityMessage[]) {
  set(({ msgs }) => ({ msgs: { ...msgs, [chat]: mergeMsgs(msgs[chat] ?? [], added) } }))
  added.forEach(renewLast)
}

async function loadPage(chat: string, before?: number) {
  const page = each(messageOf, await rt({ t: 'history', chat, limit: PAGE, ...(before && { before }) }))
  addMessages(chat, [...page, ...(arriving.get(chat) ?? [])])
  if (page.length < PAGE) set(({ full }) => ({ full: { ...full, [chat]: true } }))
  ensureProfiles(page.map(({ author }) => author))
}

async function loadHistory(chat: string) {
  if (get().msgs[chat] || arriving.has(chat)) return
  arriving.set(chat, [])
  set(({ missed }) => ({ missed: without(missed, chat) }))
  try {
    await loadPage(chat)
  } catch {
    // The history is asked for again when the service is back.
    set(({ missed }) => ({ missed: { ...missed, [chat]: true } }))
  } finally {
    arriving.delete(chat)
  }
}

export function loadMissedHistories(): void {
  for (const chat of Object.keys(get().missed)) void loadHistory(chat)
  for (const chat of Object.keys(get().msgs)) stale.add(chat)
  for (const chat of views.keys()) void refreshEnd(chat)
}

/** Reads the newest messages again, once for each time without a connection. */
async function refreshEnd(chat: string) {
  if (!stale.delete(chat) || !get().msgs[chat]) return
  try {
    addMessages(chat, each(messageOf, await rt({ t: 'history', chat, limit: PAGE })))
  } catch {
    stale.add(chat)
  }
}

/** Rejects with the reason. */
export async function loadOlderMessages(chatId: string): Promise<void> {
  const { full, msgs } = get()
  const oldest = msgs[chatId]?.[0]
  if (oldest && !full[chatId]) await loadPage(chatId, oldest.seq)
}

const tellRead = (chat: string, readSeq: number) => {
  // A number that gets lost is told again with the chat's next message.
  void rt({ t: 'read', chat, seq: readSeq }).catch(() => {})
}

function markRead(chatId: string) {
  const { chats } = get()
  const chat = chats[chatId]
  if (!chat || chat.readSeq >= chat.seq) return
  set({ chats: { ...chats, [chatId]: { ...chat, readSeq: chat.seq } } })
  tellRead(chatId, chat.seq)
}

/** Marks the chats as read that views show. */
export const readSeen = (): void => [...views.keys()].forEach(markRead)

/** A view shows the chat: what arrives there is read while the window has the focus. Returns what ends it. */
export function lookAtChat(chatId: string): () => void {
  views.set(chatId, (views.get(chatId) ?? 0) + 1)
  if (document.hasFocus()) markRead(chatId)
  void refreshEnd(chatId)
  return () => {
    const others = views.get(chatId)! - 1
    if (others > 0) views.set(chatId, others)
    else views.delete(chatId)
  }
}

export async function openChat(chatId: string): Promise<void> {
  set({ activeChat: chatId })
  await loadHistory(chatId)
  // A chat also opens by itself, as after a lost connection. What nobody sees is read when the window has the focus again.
  if (document.hasFocus()) markRead(chatId)
}

/** Rejects with the reason. A message written offline resolves once it has arrived. */
export async function sendMessage(
  chat: string,
  message: string,
  { id = crypto.randomUUID(), ...extra }: MessageExtra = {},
): Promise<void> {
  await rt({ t: 'send', chat, id, text: message, ...extra })
}

/** Keeps what the service tells of a chat. */
export function putChat(value: unknown): CommunityChat | null {
  const chat = chatOf(value)
  if (!chat) return null
  // What the service left out stays as it was.
  set(({ chats }) => ({ chats: { ...chats, [chat.id]: { ...(chats[chat.id] ?? chat), ...chatFieldsOf(value) } } }))
  ensureProfiles([chat.peer ?? 0])
  return chat
}

/** Rejects with the reason. */
export async function openDm(user: number): Promise<void> {
  const { chats, activeChat } = get()
  const known = Object.values(chats).find(({ kind, peer }) => kind === 'dm' && peer === user)
  if (known) return openChat(known.id)
  // Until the service has answered no chat is open: what is meant for one person must not reach the chat before.
  set({ activeChat: '' })
  try {
    const chat = putChat(await rt({ t: 'dm.open', user }))
    if (chat && !get().activeChat) await openChat(chat.id)
  } finally {
    if (!get().activeChat) set({ activeChat })
  }
}

function onMessage(message: CommunityMessage) {
  const { chats, msgs, me, typing } = get()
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
  // After a pause older messages follow what the welcome has told already.
  const seq = Math.max(chat.seq, message.seq)
  const last = message.seq === seq ? inShort(message) : chat.last
  const readSeq = isMine || isSeen ? Math.max(message.seq, chat.readSeq) : chat.readSeq
  set({ chats: { ...chats, [chat.id]: { ...chat, seq, last, readSeq } } })
  if (isSeen && !isMine) tellRead(chat.id, seq)
}

export const chatFrames: FrameHandlers = {
  msg({ msg }) {
    const message = messageOf(msg)
    if (message) onMessage(message)
  },
  'msg.update'({ msg }) {
    const message = messageOf(msg)
    if (!message) return
    arriving.get(message.chat)?.push(message)
    if (get().msgs[message.chat]) addMessages(message.chat, [message])
    else renewLast(message)
  },
  chat: ({ chat }) => void putChat(chat),
  'chat.gone'({ chat }) {
    const id = textOrEmpty(chat)
    set(({ chats, activeChat }) => ({
      chats: without(chats, id),
      activeChat: activeChat === id ? LOBBY_CHAT : activeChat,
    }))
  },
  read({ chat, user, seq }) {
    const { me, chats } = get()
    const known = entryOf(chats, chat)
    if (!known || user !== me?.id) return
    set({ chats: { ...chats, [known.id]: { ...known, readSeq: countOf(seq) } } })
  },
  typing({ chat, user }) {
    set(({ typing }) => ({
      typing: { ...typing, [textOrEmpty(chat)]: { user: userOf(user), until: Date.now() + TYPING_MS } },
    }))
    ensureProfiles([userOf(user)])
  },
}
