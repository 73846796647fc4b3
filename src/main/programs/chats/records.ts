import { serialQueues } from '#shared/base'
import type { ChatMeta } from '#shared/programs/chats'
import { ChatJournal } from './journal.ts'
import type { ChatStorage } from './storage.ts'

const SAVE_MS = 400
const LIST_BROADCAST_MS = 50
/** A disk may be full for a while. */
const RETRY_MS = 3000

/** The records and journals of all chats. Changes reach the disk and the pages a moment later, many as one. */
export class ChatRecords {
  private readonly metas = new Map<string, ChatMeta>()
  private readonly journals = new Map<string, ChatJournal>()
  private readonly saveTimers = new Map<string, NodeJS.Timeout>()
  private readonly writes = serialQueues()
  private readonly stuck = new Set<string>()
  private listTimer?: NodeJS.Timeout
  private loading?: Promise<void>

  constructor(
    private readonly storage: ChatStorage,
    private readonly onList: (chats: ChatMeta[]) => void,
    /** The disk takes nothing of some chat, or all is written again. */
    private readonly onStuck: (isAny: boolean) => void = () => {},
  ) {}

  load(): Promise<void> {
    this.loading ??= this.storage.scan().then(
      (found) => {
        for (const meta of found) this.metas.set(meta.id, meta)
      },
      (error) => {
        this.loading = undefined // whoever asks next finds them, perhaps
        throw error
      },
    )
    return this.loading
  }

  get(chatId: string): ChatMeta | undefined {
    return this.metas.get(chatId)
  }

  require(chatId: string): ChatMeta {
    const meta = this.get(chatId)
    if (!meta) throw new Error('чат не найден')
    return meta
  }

  /** Pinned chats first, then the newest. */
  list(): ChatMeta[] {
    return [...this.metas.values()].sort((a, b) => Number(!a.pinned) - Number(!b.pinned) || b.updatedAt - a.updatedAt)
  }

  journal(meta: ChatMeta): ChatJournal {
    const journal =
      this.journals.get(meta.id) ??
      new ChatJournal(this.storage.dir(meta), (stuck) => this.noteStuck(meta.id, stuck && this.metas.has(meta.id)))
    this.journals.set(meta.id, journal)
    return journal
  }

  /** See the journal's own. */
  async journalSettled(chatId: string): Promise<void> {
    await this.journals.get(chatId)?.settled()
  }

  put(meta: ChatMeta, saveInMs = SAVE_MS): void {
    this.metas.set(meta.id, meta)
    this.cancelSave(meta.id)
    this.saveTimers.set(
      meta.id,
      setTimeout(() => this.saveOrLog(meta.id), saveInMs),
    )
    this.announce()
  }

  /** Rejects when the record did not reach the disk; it is in force all the same, and written later. */
  putNow(meta: ChatMeta): Promise<void> {
    this.put(meta)
    return this.save(meta.id)
  }

  /** The chat is gone at once. When this is done, nothing of ours writes into its folder any more. */
  async forget(chatId: string): Promise<void> {
    const written = this.written(chatId)
    this.cancelSave(chatId)
    this.metas.delete(chatId)
    this.journals.delete(chatId)
    this.noteStuck(chatId, false)
    this.announce()
    await written
  }

  /** Writes all that waits, and tells the pages no more of it. */
  async flush(): Promise<void> {
    clearTimeout(this.listTimer)
    this.listTimer = undefined
    for (const chatId of [...this.saveTimers.keys()]) this.saveOrLog(chatId)
    await Promise.all([...this.metas.keys()].map((chatId) => this.written(chatId)))
  }

  private noteStuck(chatId: string, stuck: boolean) {
    const before = this.stuck.size > 0
    if (stuck) this.stuck.add(chatId)
    else this.stuck.delete(chatId)
    if (this.stuck.size > 0 !== before) this.onStuck(!before)
  }

  private written(chatId: string) {
    return Promise.all([this.writes.run(chatId, () => {}), this.journals.get(chatId)?.flush()])
  }

  private cancelSave(chatId: string) {
    clearTimeout(this.saveTimers.get(chatId))
    this.saveTimers.delete(chatId)
  }

  /** One write at a time, or an older record could land after a newer one. */
  private async save(chatId: string): Promise<void> {
    this.cancelSave(chatId)
    try {
      await this.writes.run(chatId, () => {
        const meta = this.get(chatId)
        return meta && this.storage.write(meta)
      })
    } catch (error) {
      if (!this.saveTimers.has(chatId)) {
        this.saveTimers.set(chatId, setTimeout(() => this.saveOrLog(chatId), RETRY_MS).unref())
      }
      throw error
    }
  }

  private saveOrLog(chatId: string) {
    this.save(chatId).catch((error) => console.error('[chat] meta.json не записался:', error))
  }

  private announce() {
    this.listTimer ??= setTimeout(() => {
      this.listTimer = undefined
      this.onList(this.list())
    }, LIST_BROADCAST_MS)
  }
}
