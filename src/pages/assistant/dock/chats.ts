// The dock's conversations, which the page keeps by itself.

import { readKeptJson, writeKept } from '#pages/model/modes'
import type { AgentPlan } from '#shared/assistant'
import { numberOr, objectOrEmpty, onlyTexts, textOrEmpty } from '#shared/base'

const VERSION = 1
const MESSAGES_MAX = 400
export const CHATS_MAX = 40
const HISTORY_MAX = 20
const TITLE_MAX = 60
const SAVE_MS = 250

export type CommandSource = 'text' | 'voice'

export type MessageContent =
  | { kind: 'user'; text: string; source?: CommandSource }
  | { kind: 'note'; text: string }
  /** `final`: the result of a run. */
  | { kind: 'agent'; text: string; final?: boolean }
  | { kind: 'plan'; plan: AgentPlan }
  | { kind: 'error'; text: string; code?: string }
  | { kind: 'step'; text: string; tool?: string; paneId?: string; workspaceId?: string }

export type YeltChatMessage = MessageContent & { id: number; at: number }
export type StepMessage = Extract<YeltChatMessage, { kind: 'step' }>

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

export function withMessage(chat: YeltChat, content: MessageContent): YeltChat {
  const at = Date.now()
  return {
    ...chat,
    title: chat.title || (content.kind === 'user' ? content.text.slice(0, TITLE_MAX) : ''),
    updatedAt: at,
    messages: [...chat.messages, { ...content, id: ++lastId, at }].slice(-MESSAGES_MAX),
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
        .map((message) => ({ ...message, id: ++lastId })),
    },
  ]
}

export interface KeptChats {
  chats: YeltChat[]
  activeChatId: string
}

export function loadChats(): KeptChats {
  const { v, chats: stored, activeChatId } = objectOrEmpty(readKeptJson('yeltChats'))
  const known = v === VERSION && Array.isArray(stored) ? stored.flatMap(storedChat).slice(0, CHATS_MAX) : []
  const chats = known.length > 0 ? known : [freshChat()]
  return { chats, activeChatId: (chats.find(({ id }) => id === activeChatId) ?? chats[0]!).id }
}

let timer: ReturnType<typeof setTimeout> | undefined

/** Where there is no room for all, the oldest ones are left out. */
function writeChats({ chats, activeChatId }: KeptChats) {
  const newest = chats.toSorted((a, b) => b.updatedAt - a.updatedAt)
  for (let count = chats.length; count > 0; count -= Math.ceil(count / 5)) {
    const room = new Set(newest.slice(0, count))
    const kept = chats.filter((chat) => room.has(chat) || chat.id === activeChatId)
    if (writeKept('yeltChats', JSON.stringify({ v: VERSION, chats: kept, activeChatId }))) return
  }
}

/** Once for a burst of changes. */
export function saveChats(kept: KeptChats): void {
  clearTimeout(timer)
  timer = setTimeout(() => writeChats(kept), SAVE_MS)
}

export const loadHistory = (): string[] => onlyTexts(readKeptJson('yeltHistory')).slice(0, HISTORY_MAX)

/** Puts the command first, and once. */
export function remember(history: readonly string[], command: string): string[] {
  const next = [command, ...history.filter((other) => other !== command)].slice(0, HISTORY_MAX)
  writeKept('yeltHistory', JSON.stringify(next))
  return next
}
