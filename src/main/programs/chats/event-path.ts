import { serialQueues } from '#shared/base'
import {
  type AttachmentRef,
  type ChatEvent,
  type ChatEventBody,
  type ChatMeta,
  INTERRUPTED,
  type TurnSource,
} from '#shared/programs/chats'
import { DEFAULT_TITLES } from './chat-rules.ts'
import type { ChatManagerDeps } from './deps.ts'
import { attentionFor, changeBy, lastWords } from './event-rules.ts'
import { HOOK_REFUSED } from './failures.ts'
import type { JournalTail } from './journal.ts'
import type { LiveChats } from './live-chats.ts'
import { metaWith } from './meta.ts'
import type { ChatRecords } from './records.ts'
import { UnattendedRequests } from './unattended.ts'

/** In milliseconds; the smallest that a number of today's size still tells apart, with room. */
const TIME_STEP = 0.001

interface TurnExtra {
  turnId: string
  refs: AttachmentRef[]
  source: TurnSource
  messageId: string | undefined
}

/** The one way of every event, an engine's or the manager's own: into the journal, to the pages, into the record. */
export class EventPath {
  /** By chat: what the engine does not know of the turn that it is about to start. */
  private readonly pendingExtra = new Map<string, TurnExtra>()
  private readonly readings = serialQueues()
  /** By chat: the time of its last event. */
  private readonly times = new Map<string, number>()
  /** By chat: why its last turn has failed. A timer may begin a turn every minute, and each fails in the same way. */
  private readonly failures = new Map<string, string>()
  /** By chat: the open requests, the newest last. With the words of that one the user is called. */
  private readonly requests = new Map<string, ChatEvent<'permission.request'>[]>()
  /** Chats whose agents have not said a word since the last message to them. */
  private readonly silent = new Set<string>()
  /** By chat: the title that it has got from its last message. */
  private readonly titles = new Map<string, string>()
  private readonly unattended = new UnattendedRequests((chatId, requestId, decision) =>
    this.live.engineOf(chatId)?.respond(requestId, decision),
  )
  private isClosing = false

  constructor(
    private readonly deps: ChatManagerDeps,
    private readonly records: ChatRecords,
    private readonly live: LiveChats,
  ) {}

  expectTurn(chatId: string, extra: TurnExtra): void {
    this.pendingExtra.set(chatId, extra)
  }

  /** The user knows of this failure. He is called when the chat's turn ends in another way. */
  noteFailure(chatId: string, failure: string): void {
    this.failures.set(chatId, failure)
  }

  /** What the agent has said last on the last message to it. The record keeps an older answer too, which the lists show. */
  answerOf(chatId: string): string | undefined {
    return this.silent.has(chatId) ? undefined : this.records.get(chatId)?.lastText
  }

  emitLocal(chatId: string, body: ChatEventBody): ChatEvent {
    return this.onEngineEvent({ ...body, chatId, ts: Date.now() })
  }

  /** Answers the event as the journal and the pages have it. */
  onEngineEvent(given: ChatEvent): ChatEvent {
    const meta = this.records.get(given.chatId)
    if (!meta) return given
    const event = { ...this.completed(given), ts: this.nextTime(given) }
    this.records.journal(meta).append(event)
    this.deps.broadcast('chat:event', event)
    this.unattended.follow(event, meta)
    this.applyToMeta(meta, event)
    return event
  }

  /** The end of the journal. What is open in it, and what no program works on any more, is closed. */
  readTail(chatId: string, limit?: number): Promise<JournalTail> {
    // One reader at a time: the second must find the turn closed.
    return this.readings.run(chatId, async () => {
      const isAbandoned = !this.live.mayEmit(chatId)
      const tail = await this.records.journal(this.records.require(chatId)).read(limit)
      const ts = tail.events.at(-1)?.ts || 0
      this.times.set(chatId, Math.max(ts, this.times.get(chatId) ?? 0))
      if (!isAbandoned) return tail
      // A turn lasted until then, however long ago that was.
      const closing = lastWords(tail.events).map((body) => this.onEngineEvent({ ...body, chatId, ts }))
      return { ...tail, events: [...tail.events, ...closing] }
    })
  }

  /** The application quits: turns that end now are cut off by it. */
  close(): void {
    this.isClosing = true
  }

  /** The chat was removed in the midst of a turn. Nobody takes its program's last words, and a routine waits for them. */
  tellCutOff(meta: ChatMeta): void {
    this.tellTurnEnd(meta, { type: 'turn.end', chatId: meta.id, ts: Date.now(), turnId: '', status: 'stopped' })
  }

  forget(chatId: string): void {
    this.times.delete(chatId)
    this.failures.delete(chatId)
    this.pendingExtra.delete(chatId)
    this.requests.delete(chatId)
    this.silent.delete(chatId)
    this.titles.delete(chatId)
    this.unattended.forget(chatId)
  }

  /** Each event of a chat is later than the one before: a page knows by that which it has already. */
  private nextTime({ chatId, ts }: ChatEvent): number {
    const next = Math.max(ts, (this.times.get(chatId) ?? 0) + TIME_STEP)
    this.times.set(chatId, next)
    return next
  }

  /** With what the engine does not know. */
  private completed(event: ChatEvent): ChatEvent {
    if (event.type === 'turn.end') {
      const isCutOff = this.isClosing && event.status === 'stopped'
      const isUnanswered = this.unattended.hasRefused(event.chatId)
      return { ...event, ...(isCutOff && { error: INTERRUPTED }), ...(isUnanswered && { unanswered: true }) }
    }
    return event.type === 'turn.start' ? this.startOf(event) : event
  }

  private startOf(event: ChatEvent<'turn.start'>): ChatEvent {
    const extra = this.pendingExtra.get(event.chatId)
    if (extra?.turnId !== event.turnId) return event
    this.pendingExtra.delete(event.chatId)
    const { refs, source, messageId } = extra
    return {
      ...event,
      ...(refs.length > 0 && { attachments: refs }),
      ...(source !== 'human' && { source }),
      ...(messageId && { messageId }),
    }
  }

  private applyToMeta(before: ChatMeta, event: ChatEvent) {
    const { type, chatId } = event
    if (type === 'turn.start' && event.source !== 'self') this.silent.add(chatId)
    if ((type === 'text.final' || type === 'turn.end') && event.text?.trim()) this.silent.delete(chatId)
    const engine = this.live.engineOf(chatId)
    const isAsking = Boolean(engine?.pendingRequests.length)
    const change = changeBy(before, event, engine)
    if (type === 'turn.start') this.titles.delete(chatId)
    if (type === 'turn.start' && change?.title && change.title !== before.title) this.titles.set(chatId, change.title)
    // Agents read the titles of chats, and the refused message may hold a password.
    const isTitleRefused =
      type === 'turn.end' && event.error === HOOK_REFUSED && this.titles.get(chatId) === before.title
    const title = isTitleRefused ? DEFAULT_TITLES[before.kind] : (change?.title ?? before.title)
    const meta = change ? metaWith(before, { ...change, title }) : before
    // Without the session's id a crash would cost the chat all that its program remembers: that is saved at once.
    if (change) this.records.put(meta, type === 'session.init' ? 0 : undefined)

    if (type === 'turn.end') this.tellTurnEnd({ ...meta, status: before.status }, event)
    // Who tries again hears how that ends, also when it fails in the same way.
    const beginsByItself = type === 'turn.start' && (event.source === 'self' || event.source === 'routine')
    if (type === 'turn.start' && !beginsByItself) this.failures.delete(chatId)
    if (type === 'permission.request') {
      this.requests.set(chatId, [...(this.requests.get(chatId) ?? []), event])
      this.deps.attention(attentionFor(meta, event), meta)
    } else if (type === 'permission.resolved') this.callForRest(meta, event, isAsking)
    else if (!isAsking && (type === 'turn.start' || type === 'turn.end')) this.callForTurn(meta, event)
  }

  /** One request is closed, and others may be open still. */
  private callForRest(meta: ChatMeta, { chatId, requestId }: ChatEvent<'permission.resolved'>, isAsking: boolean) {
    if (!isAsking) {
      this.requests.delete(chatId)
      this.deps.attentionDrop(chatId)
      return
    }
    const before = this.requests.get(chatId) ?? []
    const open = before.filter((request) => request.requestId !== requestId)
    this.requests.set(chatId, open)
    const newest = open.at(-1)
    if (newest && newest !== before.at(-1)) this.deps.attention(attentionFor(meta, newest), meta)
  }

  private callForTurn(meta: ChatMeta, event: ChatEvent<'turn.start' | 'turn.end'>) {
    const { chatId } = event
    const known = this.failures.get(chatId)
    if (event.type === 'turn.start') {
      // Whether the user is to know of the last failure still, only the end of the agent's own turn tells.
      if (known === undefined) this.deps.attentionDrop(chatId)
      return
    }
    const failure = event.status === 'error' ? event.error : undefined
    if (failure !== undefined && failure === known) return
    if (failure === undefined) this.failures.delete(chatId)
    else this.failures.set(chatId, failure)
    if (known !== undefined || event.status === 'stopped') this.deps.attentionDrop(chatId)
    if (event.status === 'stopped') return
    this.deps.attention(attentionFor(metaWith(meta, { lastText: this.answerOf(chatId) }), event), meta)
  }

  private tellTurnEnd(meta: ChatMeta, event: ChatEvent<'turn.end'>) {
    try {
      this.deps.onTurnEnd?.(meta, event)
    } catch (error) {
      console.error('[chat] onTurnEnd:', error)
    }
  }
}
