import { useMemo } from 'react'
import { create } from 'zustand'
import { knows, shareValues } from '#pages/kit/system'
import { messageOf, without } from '#shared/base'
import {
  applyChatEvent,
  type ChatEvent,
  type ChatMeta,
  type ChatSendInput,
  type ChatStatus,
  type ChatTurn,
  type ChatViewRecord,
  emptyChatView,
  MAX_TURN_LENGTH,
  type PermissionDecision,
  reduceChatEvents,
} from '#shared/programs/chats'
import { endOf, type Limit } from './kept.ts'
import { keepStreamed, mergeLoaded } from './merge.ts'
import { useChatMetas } from './metas.ts'
import { answersIn, forgetTyped, withoutSent, withReturned } from './typed.ts'

/** Of a chat that the user looks at, or has just left. */
const OPENED: Limit = { turns: 400, characters: 50_000_000 }
/** Of one that he reads from its beginning. */
const WHOLE: Limit = { ...OPENED, turns: Number.POSITIVE_INFINITY }
/** Of one that only runs somewhere. There may be hundreds. */
const UNSEEN: Limit = { turns: 8, characters: 200_000 }
/** So many are there at once when the user comes back to them. */
const OPENED_MAX = 4
/** So many of the others stay after their turns. A month brings hundreds, and their journals have them. */
const RESTING_MAX = 40
const IN_TURN: readonly ChatStatus[] = ['working', 'needs_you']
const TOO_LONG = {
  ok: false as const,
  error: 'Сообщение длиннее 200 000 знаков. Сократите его или приложите файлом.',
}
/** Events are applied just before the next picture, or after this time in a window that draws none. */
const BATCH_MS = 16

type ByChat<T> = Readonly<Partial<Record<string, T>>>

interface ChatSessions {
  views: ByChat<ChatViewRecord>
  /** The chats' records as they were when the chat was loaded, or its options changed. */
  metas: ByChat<ChatMeta>
  loading: ByChat<true>
  /** The journal could not be read; the last error says why. */
  notRead: ByChat<true>
  /** The journal has older events than the view. */
  truncated: ByChat<boolean>
  live: ByChat<boolean>
  /** The last failure of a request about the chat. No operation here rejects. */
  lastError: ByChat<string>
  /** What was said of the chat itself since the user's last step, such as what a switch of engine lost. */
  notes: ByChat<readonly string[]>
  drafts: ByChat<string>
  /** The paths of the files that lie in the input beside the draft. */
  attachments: ByChat<readonly string[]>
  /** Messages on their way, until their turns begin. */
  sending: ByChat<ChatTurn>

  applyMany(events: readonly ChatEvent[]): void
  /** `whole`: from its beginning, as far as the journal has it. */
  open(chatId: string, options?: { force?: boolean; whole?: boolean }): Promise<void>
  /** Whether the main process took the turn, which enters the view by its events. */
  send(chatId: string, text: string, options?: Omit<ChatSendInput, 'chatId' | 'text'>): Promise<boolean>
  stop(chatId: string): Promise<void>
  decide(chatId: string, requestId: string, decision: PermissionDecision): Promise<void>
  setDraft(key: string, text: string): void
  attach(key: string, paths: readonly string[]): void
  detach(key: string, paths: readonly string[]): void
  /** What was begun before its chat existed goes on in that. */
  moveDraft(from: string, chatId: string): void
  /** Without a failure, takes the last one away. */
  setError(chatId: string, failure?: unknown): void
  dropNotes(chatId: string): void
  /** Only when the chat is surely gone: what stands in its input goes too. */
  forget(chatId: string): void
}

interface Message {
  id: string
  text: string
  attachments: readonly string[]
  sentAt: number
}

/** In whichever order the attachments are. */
const isSameMessage = ({ text, attachments }: Message, words: string, paths: readonly string[]): boolean =>
  text === words && attachments.length === paths.length && attachments.every((path) => paths.includes(path))

/** Events that came while their chat was loading. */
const buffers = new Map<string, ChatEvent[]>()
/** Their views hold what the journal has. */
const hydrated = new Set<string>()
/** The chats that were opened last, the newest first. */
let opened: readonly string[] = []
/** The chat that is shown from its beginning, until the user goes to another one. */
let readWhole: string | undefined
const PAGE_BEGAN = Date.now()
/** By chat: the message that this page sent last. */
const sent = new Map<string, Message>()
/** By chat: a message that stands in the input again. Its page went before anybody heard whether it was taken. */
const returned = new Map<string, Message>()
/** The ids of the messages whose turns have begun. */
const begun = new Set<string>()

function noteBegun(chatId: string, events: readonly ChatEvent[]): void {
  for (const event of events) if (event.type === 'turn.start' && event.messageId) begun.add(event.messageId)
  dropTaken(chatId)
}

/** Only the page had gone, and the message was sent after all: it leaves the input, and what was added to it stays. */
function dropTaken(chatId: string): void {
  const message = returned.get(chatId)
  if (!message || !begun.has(message.id)) return
  returned.delete(chatId)
  const { drafts, setDraft, detach } = useChatSessions.getState()
  setDraft(chatId, withoutSent(message.text, drafts[chatId] ?? ''))
  detach(chatId, message.attachments)
}

function turnOf(text: string): ChatTurn {
  const now = Date.now()
  return { id: 'sending', user: { text, ts: now }, items: [], status: 'working', startedAt: now }
}

let queue: ChatEvent[] = []
let timer: ReturnType<typeof setTimeout> | undefined
let picture = 0

function flush(): void {
  clearTimeout(timer)
  cancelAnimationFrame(picture)
  const events = queue
  queue = []
  if (events.length > 0) useChatSessions.getState().applyMany(events)
}

/** What the page keeps of these chats. */
function shortened(views: readonly ChatViewRecord[]): Partial<ChatSessions> {
  const state = useChatSessions.getState()
  const change = { views: { ...state.views }, truncated: state.truncated }
  for (const view of views) {
    const { chatId } = view
    const isOpened = opened.includes(chatId)
    const limit = isOpened ? OPENED : UNSEEN
    const end = endOf(view, chatId === readWhole ? WHOLE : limit)
    // The views are in the order of their last changes.
    delete change.views[chatId]
    change.views[chatId] = end
    if (end === view) continue
    if (!isOpened) hydrated.delete(chatId)
    change.truncated = { ...change.truncated, [chatId]: true }
  }
  const resting = Object.values(change.views).flatMap((view) =>
    !view || opened.includes(view.chatId) || IN_TURN.includes(view.status) ? [] : view.chatId,
  )
  for (const chatId of resting.slice(0, -RESTING_MAX)) {
    delete change.views[chatId]
    hydrated.delete(chatId)
  }
  return change
}

/** The one that was left longest ago gives its place up. */
function keepOpened(chatId: string): void {
  if (chatId !== readWhole) readWhole = undefined
  const all = [chatId, ...opened.filter((id) => id !== chatId)]
  opened = all.slice(0, OPENED_MAX)
  const left = all.slice(OPENED_MAX).flatMap((id) => useChatSessions.getState().views[id] ?? [])
  if (left.length > 0) useChatSessions.setState(shortened(left))
}

export const useChatSessions = create<ChatSessions>()((set, get) => ({
  views: {},
  metas: {},
  loading: {},
  notRead: {},
  truncated: {},
  live: {},
  lastError: {},
  notes: {},
  drafts: {},
  attachments: {},
  sending: {},

  applyMany(events) {
    const { views } = get()
    const changed = new Map<string, ChatViewRecord>()
    let { notes, sending } = get()
    for (const event of events) {
      const { chatId } = event
      buffers.get(chatId)?.push(event)
      changed.set(chatId, applyChatEvent(changed.get(chatId) ?? views[chatId] ?? emptyChatView(chatId), event))
      if (event.type === 'turn.start') {
        // What a colleague or a routine sends may begin while the user's own message still waits.
        if (!event.source && sending[chatId]) {
          // Before the message counts as gone: after a crash its files would stand in the input alone.
          get().detach(chatId, sent.get(chatId)?.attachments ?? [])
          sending = without(sending, chatId)
        }
        noteBegun(chatId, [event])
      }
      if (event.type === 'status' && event.detail) {
        notes = { ...notes, [chatId]: [...new Set(notes[chatId]).add(event.detail)] }
      }
    }
    set({ ...shortened([...changed.values()]), notes, sending })
  },

  async open(chatId, { force = false, whole = false } = {}) {
    keepOpened(chatId)
    const known = hydrated.has(chatId) && get().views[chatId] && !force && !whole
    if (!knows('chatLoad') || buffers.has(chatId) || known) return
    if (whole) readWhole = chatId
    // Between the two flushes the buffer gets exactly the events that came during the request.
    flush()
    const buffer: ChatEvent[] = []
    buffers.set(chatId, buffer)
    // Who asks for the beginning stays where he reads.
    if (!whole) set({ loading: { ...get().loading, [chatId]: true } })
    try {
      // The end of a long chat is shown while the rest is on its way.
      for (const glance of whole ? [false] : [true, false]) {
        const loaded = await yelto.chatLoad(chatId, glance, whole)
        flush()
        // Deleted meanwhile.
        if (buffers.get(chatId) !== buffer) return
        noteBegun(chatId, loaded.events)
        const { views, metas, truncated, live } = get()
        const view = keepStreamed(mergeLoaded(reduceChatEvents(chatId, loaded.events), buffer), views[chatId])
        set({
          views: { ...views, [chatId]: view },
          metas: { ...metas, [chatId]: loaded.meta },
          truncated: { ...truncated, [chatId]: loaded.truncated },
          live: { ...live, [chatId]: loaded.live },
        })
        if (!loaded.truncated) break
      }
      hydrated.add(chatId)
      if (get().notRead[chatId]) get().setError(chatId)
      set({ notRead: without(get().notRead, chatId) })
    } catch (failure) {
      set({ notRead: { ...get().notRead, [chatId]: true } })
      get().setError(chatId, failure)
    } finally {
      buffers.delete(chatId)
      set({ loading: without(get().loading, chatId) })
    }
  },

  async send(chatId, text, options = {}) {
    if (!knows('chatSend') || (!text.trim() && !options.attachments?.length)) return false
    const { setError } = get()
    const { attachments = [] } = options
    const words = text.trim()
    const before = returned.get(chatId)
    // Whoever has got it already, and is only about to begin, knows it by its id.
    const id = before && isSameMessage(before, words, attachments) ? before.id : crypto.randomUUID()
    const message = { id, text: words, attachments, sentAt: Date.now() }
    setError(chatId)
    sent.set(chatId, message)
    // At once, or what is kept of the input would have the message twice.
    set({
      sending: { ...get().sending, [chatId]: turnOf(message.text) },
      drafts: { ...get().drafts, [chatId]: '' },
    })
    get().dropNotes(chatId)
    returned.delete(chatId)
    const isTooLong = message.text.length > MAX_TURN_LENGTH
    const answer = await (isTooLong
      ? TOO_LONG
      : yelto
          .chatSend({ chatId, text: message.text, messageId: message.id, ...options })
          .catch((failure) => ({ ok: false as const, error: messageOf(failure) })))
    // The turn's own beginning comes before the answer.
    flush()
    // One whose turn failed at once stands in the chat, where it can be repeated.
    const isTaken = answer.ok || begun.has(message.id)
    if (!isTaken) {
      // The page before this one may have sent it too, and then its turn is only about to begin.
      returned.set(chatId, message)
      get().attach(chatId, attachments)
    }
    const { drafts, sending } = get()
    // In one step, or what is kept of the input would be without the message for a moment.
    set({
      sending: without(sending, chatId),
      drafts: isTaken ? drafts : { ...drafts, [chatId]: withReturned(text, drafts[chatId]) },
    })
    if (isTaken) {
      get().detach(chatId, attachments)
      if (answer.ok && answer.note) set({ notes: { ...get().notes, [chatId]: [answer.note] } })
      return true
    }
    // Nobody is asked any more. The list tells that a moment later, and until then the chat would take no new message.
    useChatMetas.getState().patch(chatId, { question: undefined })
    setError(chatId, answer.error || 'Не удалось отправить')
    return false
  },

  async stop(chatId) {
    get().dropNotes(chatId)
    await yelto.chatStop(chatId).catch((failure) => get().setError(chatId, failure))
  },

  async decide(chatId, requestId, decision) {
    await yelto.chatPermission(chatId, requestId, decision).catch((failure) => get().setError(chatId, failure))
  },

  setDraft(key, text) {
    set({ drafts: { ...get().drafts, [key]: text } })
  },

  attach(key, paths) {
    const { attachments } = get()
    const all = new Set([...(attachments[key] ?? []), ...paths.filter(Boolean)])
    set({ attachments: { ...attachments, [key]: [...all] } })
  },

  detach(key, paths) {
    const { attachments } = get()
    set({ attachments: { ...attachments, [key]: attachments[key]?.filter((path) => !paths.includes(path)) } })
  },

  moveDraft(from, chatId) {
    const { drafts, attachments } = get()
    set({
      drafts: { ...without(drafts, from), [chatId]: drafts[from] },
      attachments: { ...without(attachments, from), [chatId]: attachments[from] },
    })
  },

  setError(chatId, failure) {
    const others = without(get().lastError, chatId)
    set({ lastError: failure === undefined ? others : { ...others, [chatId]: messageOf(failure) } })
  },

  dropNotes: (chatId) => set({ notes: without(get().notes, chatId) }),

  forget(chatId) {
    // What still waits for the next picture would bring the chat back.
    flush()
    for (const chats of [buffers, hydrated, sent, returned]) chats.delete(chatId)
    opened = opened.filter((id) => id !== chatId)
    forgetTyped((place) => place.startsWith(answersIn(chatId)))
    const ofInput = ['drafts', 'attachments', 'sending'] as const
    const maps = ['views', 'metas', 'notRead', 'truncated', 'live', 'lastError', 'notes', ...ofInput] as const
    set(Object.fromEntries(maps.map((name) => [name, without(get()[name], chatId)])))
  },
}))

/** What stands in a chat's input. It may begin with a message of which nobody has heard yet whether it was taken. */
interface Input {
  text: string
  paths: readonly string[]
  message?: Message
}

function takeInput(key: string, { text, paths, message }: Input = { text: '', paths: [] }): void {
  // The page of a later one is still there, and waits for the answer.
  if (message && message.sentAt <= PAGE_BEGAN) returned.set(key, message)
  else returned.delete(key)
  useChatSessions.setState(({ drafts, attachments }) => ({
    drafts: { ...drafts, [key]: text },
    attachments: { ...attachments, [key]: paths },
  }))
  // The chat may have been loaded before. What is set while a value is taken over is not told.
  queueMicrotask(() => dropTaken(key))
}

/** What was begun in an input is there in every window, and after every restart. So is a message on its way. */
export function shareChatInputs(): () => void {
  const common = shareValues<Input>('chat-inputs', takeInput)
  const parts = ['drafts', 'attachments', 'sending'] as const
  const stop = useChatSessions.subscribe((state, before) => {
    const changed = parts.filter((part) => state[part] !== before[part])
    for (const key of new Set(changed.flatMap((part) => Object.keys({ ...state[part], ...before[part] })))) {
      if (changed.every((part) => state[part][key] === before[part][key])) continue
      const onItsWay = state.sending[key] && sent.get(key)
      const draft = state.drafts[key] ?? ''
      const text = onItsWay ? withReturned(onItsWay.text, draft) : draft
      const paths = [...new Set([...(onItsWay?.attachments ?? []), ...(state.attachments[key] ?? [])])]
      // A message that the user has taken out of the input does not come back once more.
      if (!text && paths.length === 0) returned.delete(key)
      const message = onItsWay ?? returned.get(key)
      common.set(key, text || paths.length > 0 ? { text, paths, message } : undefined)
      // The application may end at this moment: no message is lost then, and none that was taken comes back.
      if (state.sending[key] !== before.sending[key]) common.keepNow()
    }
  })
  return () => {
    stop()
    common.end()
  }
}

/** What the user must answer, in a window of its own, before his message is sent. */
const useQuestion = (chatId: string | undefined): string | undefined =>
  useChatMetas(({ metas }) => metas.find(({ id }) => id === chatId)?.question)

/** For a screen that has opened the chat. */
export function useChatView(chatId: string | undefined): ChatViewRecord | undefined {
  const view = useChatSessions(({ views }) => (chatId ? views[chatId] : undefined))
  const turn = useChatSessions(({ sending }) => (chatId ? sending[chatId] : undefined))
  const question = useQuestion(chatId)
  return useMemo(() => {
    if (!chatId || !turn) return view
    const { turns, ...rest } = view ?? emptyChatView(chatId)
    return { ...rest, turns: [...turns, { ...turn, question }], status: question ? 'needs_you' : 'working' }
  }, [chatId, view, turn, question])
}

export interface Attachments {
  paths: readonly string[]
  attach(paths: readonly string[]): void
  detach(paths: readonly string[]): void
}

const NO_PATHS: readonly string[] = []

/** The attachments of the draft with this key. */
export function useAttachments(key: string): Attachments {
  const paths = useChatSessions(({ attachments }) => attachments[key] ?? NO_PATHS)
  const { attach, detach } = useChatSessions.getState()
  return { paths, attach: (added) => attach(key, added), detach: (removed) => detach(key, removed) }
}

/** The chat's state for its controls: a message on its way counts as work. */
export function useChatStatus(chatId: string | undefined): ChatStatus | undefined {
  const isAsked = useQuestion(chatId) !== undefined
  const status = useChatSessions(({ sending, views }) => {
    if (!chatId) return undefined
    return sending[chatId] ? 'working' : views[chatId]?.status
  })
  return isAsked ? 'needs_you' : status
}

let end: (() => void) | undefined

/** Follows the events of all chats, and lets go of those that are deleted, wherever that was done. */
export function initChatEvents(): () => void {
  if (end) return end
  const unsubscribe = yelto.onChatEvent((event) => {
    if (queue.push(event) > 1) return
    picture = requestAnimationFrame(flush)
    timer = setTimeout(flush, BATCH_MS)
  })
  if (!unsubscribe) return () => {}
  const unsubscribeGone = yelto.onChatsGone((ids) => ids.forEach(useChatSessions.getState().forget))
  end = () => {
    unsubscribe()
    unsubscribeGone?.()
    flush()
    end = undefined
  }
  return end
}
