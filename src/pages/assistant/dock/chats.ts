// The dock's conversations, which the pages keep by themselves. Each window shows them all and adds to them, so what one
// writes is always joined with what the others have written: nothing that was said is replaced.

import { ofApplication, ofWindow } from '#pages/kit/system'
import type { AgentPlan } from '#shared/assistant'
import { numberOr, objectOrEmpty, onlyTexts, textOrEmpty } from '#shared/base'

const VERSION = 1
const MESSAGES_MAX = 400
const CHATS_MAX = 40
const HISTORY_MAX = 20
const TITLE_MAX = 60
const SAVE_MS = 250
/** As many deleted chats are remembered, so that no window which still had one brings it back. */
const DELETED_MAX = 100
/** What another window's write lacks is written again so long; later it was left out for want of room. */
const NEWS_MS = 60_000

export type CommandSource = 'text' | 'voice'

export type MessageContent =
  /** `beside`: only asked while a command was under way, which goes on. */
  | { kind: 'user'; text: string; source?: CommandSource; beside?: true }
  | { kind: 'note'; text: string }
  /** `final`: the result of a run. */
  | { kind: 'agent'; text: string; final?: boolean }
  | { kind: 'plan'; plan: AgentPlan }
  | { kind: 'error'; text: string; code?: string }
  /** `prompt`: the start of the task that went to the pane. */
  | { kind: 'step'; text: string; tool?: string; paneId?: string; workspaceId?: string; prompt?: string }

export type YeltChatMessage = MessageContent & { id: number; at: number }
export type StepMessage = Extract<YeltChatMessage, { kind: 'step' }>

/** What the user has given the agent to do. */
export const isCommand = ({ kind, beside }: { kind: string; beside?: true }): boolean => kind === 'user' && !beside

export interface YeltChat {
  id: string
  /** The start of its first command; empty until then. */
  title: string
  createdAt: number
  updatedAt: number
  /** Oldest first. */
  messages: YeltChatMessage[]
}

let lastId = 0

/** Grows. Two windows hardly ever make the same for one chat. */
function messageId(): number {
  lastId = Math.max(lastId + 1, Date.now() * 1000 + Math.floor(Math.random() * 1000))
  return lastId
}

export function freshChat(): YeltChat {
  const now = Date.now()
  return {
    id: `c${now.toString(36)}${Math.random().toString(36).slice(2, 6)}`,
    title: '',
    createdAt: now,
    updatedAt: now,
    messages: [],
  }
}

export const chatTitle = ({ title }: YeltChat): string => title || 'Новый чат'

/** When there are too many, those in which something was said last, in the order that they have. */
export function lastUsed(chats: readonly YeltChat[], most = CHATS_MAX): YeltChat[] {
  const used = new Set(chats.toSorted((one, other) => other.updatedAt - one.updatedAt).slice(0, most))
  return chats.filter((chat) => used.has(chat))
}

export function withMessage(chat: YeltChat, content: MessageContent): YeltChat {
  const at = Date.now()
  return {
    ...chat,
    title: chat.title || (content.kind === 'user' ? content.text.slice(0, TITLE_MAX) : ''),
    updatedAt: at,
    messages: [...chat.messages, { ...content, id: messageId(), at }].slice(-MESSAGES_MAX),
  }
}

function storedChat(value: unknown): YeltChat[] {
  const { id, title, createdAt, updatedAt, messages } = objectOrEmpty(value)
  if (typeof id !== 'string' || !Array.isArray(messages)) return []
  const now = Date.now()
  const time = (given: unknown) => numberOr(0)(given) || now
  return [
    {
      id,
      title: textOrEmpty(title),
      createdAt: time(createdAt),
      updatedAt: time(updatedAt),
      messages: messages
        .filter((message) => typeof objectOrEmpty(message).kind === 'string')
        .slice(-MESSAGES_MAX)
        .map((message, index) => ({ ...message, id: numberOr(index)(message.id) })),
    },
  ]
}

export interface KeptChats {
  chats: YeltChat[]
  activeChatId: string
}

interface Stored {
  chats: YeltChat[]
  /** Of the window that wrote last. */
  activeChatId: unknown
  deleted: string[]
}

let deleted: readonly string[] = []

function readChats(): Stored {
  const { v, chats, activeChatId, deleted } = objectOrEmpty(ofApplication.readJson('yelto.yeltChats'))
  if (v !== VERSION || !Array.isArray(chats)) return { chats: [], activeChatId: undefined, deleted: [] }
  return { chats: lastUsed(chats.flatMap(storedChat)), activeChatId, deleted: onlyTexts(deleted) }
}

export function loadChats(): KeptChats {
  const { chats, activeChatId, deleted: gone } = readChats()
  deleted = gone
  const own = ofWindow.read('yelto.yeltChat')
  const shown = chats.find(({ id }) => id === (own || activeChatId))
  if (shown) return { chats, activeChatId: shown.id }
  // Other windows do not keep a chat in which nothing was said yet.
  const all = own || chats.length === 0 ? [freshChat(), ...chats] : chats
  return { chats: all, activeChatId: all[0]!.id }
}

function joinedChat(own: YeltChat, theirs: YeltChat): YeltChat {
  const messages = new Map(theirs.messages.map((message) => [message.id, message]))
  for (const message of own.messages) messages.set(message.id, { ...messages.get(message.id), ...message })
  if (messages.size === own.messages.length && own.updatedAt >= theirs.updatedAt) return own
  return {
    ...own,
    title: own.title || theirs.title,
    updatedAt: Math.max(own.updatedAt, theirs.updatedAt),
    messages: [...messages.values()].sort((one, other) => one.id - other.id).slice(-MESSAGES_MAX),
  }
}

/** Both lists in one, without what was deleted. An empty chat is its own window's alone. */
function joinChats(own: readonly YeltChat[], theirs: readonly YeltChat[]): YeltChat[] {
  const gone = new Set(deleted)
  const others = new Map(theirs.map((chat) => [chat.id, chat]))
  const known = own.map((chat) => {
    const other = others.get(chat.id)
    others.delete(chat.id)
    return other ? joinedChat(chat, other) : chat
  })
  const news = [...others.values()].filter(({ messages }) => messages.length > 0)
  const all = news.length > 0 ? [...known, ...news].sort((one, other) => other.createdAt - one.createdAt) : known
  return lastUsed(all, Math.max(CHATS_MAX, own.length)).filter(({ id }) => !gone.has(id))
}

export function noteDeleted(id: string): void {
  deleted = [...deleted, id].slice(-DELETED_MAX)
}

/** Where there is no room for all, the oldest ones are left out. */
function writeChats(own: KeptChats) {
  const { activeChatId } = own
  const chats = joinChats(own.chats, readChats().chats)
  const newest = chats.toSorted((a, b) => b.updatedAt - a.updatedAt)
  for (let count = chats.length; count > 0; count -= Math.ceil(count / 5)) {
    const room = new Set(newest.slice(0, count))
    const kept = chats.filter((chat) => room.has(chat) || chat.id === activeChatId)
    const value = JSON.stringify({ v: VERSION, chats: kept, activeChatId, deleted })
    if (ofApplication.write('yelto.yeltChats', value)) return
  }
}

let unsaved: KeptChats | undefined
let timer: ReturnType<typeof setTimeout> | undefined

function saveNow(): void {
  clearTimeout(timer)
  if (unsaved) writeChats(unsaved)
  unsaved = undefined
}

/** Once for a burst of changes. */
export function saveChats(kept: KeptChats): void {
  ofWindow.write('yelto.yeltChat', kept.activeChatId)
  unsaved = kept
  clearTimeout(timer)
  timer = setTimeout(saveNow, SAVE_MS)
}

/** Two windows may have written at the same moment, neither knowing of the other: then something of ours is missing. */
function lacksNews(theirs: readonly YeltChat[], own: readonly YeltChat[]): boolean {
  const since = Date.now() - NEWS_MS
  const known = new Map(theirs.map(({ id, messages }) => [id, new Set(messages.map((message) => message.id))]))
  return (
    theirs.some(({ id }) => deleted.includes(id)) ||
    own.some((chat) => chat.messages.some(({ id, at }) => at > since && !known.get(chat.id)?.has(id)))
  )
}

/** Joins what other windows write with what this one has. */
export function followChats(own: () => KeptChats, joined: (chats: YeltChat[]) => void): void {
  addEventListener('pagehide', saveNow)
  ofApplication.follow(['yelto.yeltChats'], () => {
    const { chats: theirs, deleted: gone } = readChats()
    deleted = [...new Set([...deleted, ...gone])].slice(-DELETED_MAX)
    joined(joinChats(own().chats, theirs))
    if (lacksNews(theirs, own().chats)) saveChats(own())
  })
}

export const loadHistory = (): string[] => onlyTexts(ofApplication.readJson('yelto.yeltHistory')).slice(0, HISTORY_MAX)

/** Puts the command first, and once. */
export function remember(command: string): string[] {
  const next = [command, ...loadHistory().filter((other) => other !== command)].slice(0, HISTORY_MAX)
  ofApplication.write('yelto.yeltHistory', JSON.stringify(next))
  return next
}
