import { serialQueues } from '#shared/base'
import type { AttachmentRef, ChatEvent, ChatEventBody, ChatMeta, TurnSource } from '#shared/programs/chats'
import type { ChatManagerDeps } from './deps.ts'
import { attentionFor, changeBy, openTurnId } from './event-rules.ts'
import type { JournalTail } from './journal.ts'
import type { LiveChats } from './live-chats.ts'
import { metaWith } from './meta.ts'
import type { ChatRecords } from './records.ts'
import { UnattendedRequests } from './unattended.ts'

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
  private readonly unattended = new UnattendedRequests((chatId, requestId, decision) =>
    this.live.engineOf(chatId)?.respond(requestId, decision),
  )

  constructor(
    private readonly deps: ChatManagerDeps,
    private readonly records: ChatRecords,
    private readonly live: LiveChats,
  ) {}

  expectTurn(chatId: string, extra: TurnExtra): void {
    this.pendingExtra.set(chatId, extra)
  }

  emitLocal(chatId: string, body: ChatEventBody): ChatEvent {
    const event = { ...body, chatId, ts: Date.now() }
    this.onEngineEvent(event)
    return event
  }

  onEngineEvent(given: ChatEvent): void {
    const meta = this.records.get(given.chatId)
    if (!meta) return
    const event = given.type === 'turn.start' ? this.completed(given) : given
    this.records.journal(meta).append(event)
    this.deps.broadcast('chat:event', event)
    this.unattended.follow(event)
    this.applyToMeta(meta, event)
  }

  /** The end of the journal. A turn that is open in it, and that no program runs any more, is closed. */
  readTail(chatId: string, limit?: number): Promise<JournalTail> {
    // One reader at a time: the second must find the turn closed.
    return this.readings.run(chatId, async () => {
      const isAbandoned = !this.live.mayEmit(chatId)
      const tail = await this.records.journal(this.records.require(chatId)).read(limit)
      const turnId = isAbandoned && openTurnId(tail.events)
      if (!turnId) return tail
      const end = this.emitLocal(chatId, {
        type: 'turn.end',
        turnId,
        status: 'stopped',
        error: 'Прервано перезапуском',
      })
      return { ...tail, events: [...tail.events, end] }
    })
  }

  forget(chatId: string): void {
    this.pendingExtra.delete(chatId)
    this.unattended.forget(chatId)
  }

  private completed(event: ChatEvent<'turn.start'>): ChatEvent {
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
    const engine = this.live.engineOf(chatId)
    const isAnswered = type === 'permission.resolved' && !engine?.pendingRequests.length
    const change = changeBy(before, event, engine)
    const meta = change ? metaWith(before, change) : before
    // Without the session's id a crash would cost the chat all that its program remembers: that is saved at once.
    if (change) this.records.put(meta, type === 'session.init' ? 0 : undefined)

    if (type === 'turn.end') this.tellTurnEnd({ ...meta, status: before.status }, event)
    if (type === 'permission.request' || (type === 'turn.end' && event.status !== 'stopped')) {
      this.deps.attention(attentionFor(meta, event), meta)
    } else if (type === 'turn.start' || type === 'turn.end' || isAnswered) {
      this.deps.attentionDrop(chatId)
    }
  }

  private tellTurnEnd(meta: ChatMeta, event: ChatEvent<'turn.end'>) {
    try {
      this.deps.onTurnEnd?.(meta, event)
    } catch (error) {
      console.error('[chat] onTurnEnd:', error)
    }
  }
}
