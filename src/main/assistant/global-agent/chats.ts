import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { GlobalChat, GlobalMessage, GlobalTask } from '#shared/assistant'
import { objectOrEmpty, serialQueue } from '#shared/base'
import { damagedFile, readWithBackup, userMessage, writeJsonAtomic } from '#shared/platform'

const CLOSED = 'Приложение было закрыто. Отправьте задачу повторно после проверки воркспейса.'
const MAY_GO_ON = ' Если её терминалы продолжат работу, отправлять не нужно: их ответ придёт сюда.'

type NewMessage = GlobalMessage extends infer Kind ? (Kind extends unknown ? Omit<Kind, 'id' | 'at'> : never) : never

export const withMessage = (chat: GlobalChat, message: NewMessage, id: string = randomUUID()): GlobalChat => {
  const at = Date.now()
  const added = { id, at, ...message } as GlobalMessage
  return { ...chat, messages: [...chat.messages, added], ...(message.kind !== 'note' && { updatedAt: at }) }
}

/** The application has ended, or the user has stopped the agent, before there was an answer. */
function unanswered({ messages, tasks }: GlobalChat): GlobalMessage[] {
  const last = messages.at(-1)
  if (last?.kind !== 'user' || tasks.some(({ after = last.id }) => after === last.id)) return []
  const text = 'Сообщение осталось без ответа. Если оно ещё нужно, отправьте его снова.'
  return [{ id: `${last.id}-lost`, at: last.at, kind: 'error', text }]
}

function storedChat(value: unknown, after: AfterRestart): GlobalChat | null {
  const { id, messages, tasks } = objectOrEmpty(value)
  if (typeof id !== 'string' || !Array.isArray(messages) || !Array.isArray(tasks)) return null
  const chat = value as GlobalChat
  const isLost = ({ id, state }: GlobalTask) => state === 'queued' || (state === 'running' && !after.hasResumed(id))
  const errorOf = ({ id }: GlobalTask) => CLOSED + (after.mayGoOn(id) ? MAY_GO_ON : '')
  return {
    ...chat,
    messages: [...chat.messages, ...unanswered(chat)],
    tasks: chat.tasks.map((task) => (isLost(task) ? { ...task, state: 'interrupted', error: errorOf(task) } : task)),
  }
}

/** Earlier versions had all chats in one file, which every message wrote anew. */
function storedTogether(value: unknown, after: AfterRestart): GlobalChat[] | null {
  const { chats } = objectOrEmpty(value)
  return Array.isArray(chats) ? chats.flatMap((chat) => storedChat(chat, after) ?? []) : null
}

const newestFirst = (one: GlobalChat, other: GlobalChat) => other.createdAt - one.createdAt

async function removeFile(path: string) {
  for (const file of [`${path}.bak`, path]) await rm(file, { force: true })
}

interface AfterRestart {
  /** A workspace has worked on the task ever since the last run. */
  hasResumed(taskId: string): boolean
  /** Panes whose work on the task has ended with the last run may go on with it. */
  mayGoOn(taskId: string): boolean
}

export interface GlobalChatsDeps extends AfterRestart {
  /** Has a file for each chat. */
  folder: string
  /** After every change, and after a save that failed. */
  changed(): void
}

/** The chats of the global agent. A change counts once it is on the disk, and not before. */
export class GlobalChats {
  saveError?: string
  private chats: readonly GlobalChat[] = []
  private readonly edits = serialQueue()
  private readonly loading: Promise<void>
  /** The one file of earlier versions, until each of its chats has its own. */
  private together?: string
  /** Files that are there and could not be read: nothing takes their place before the next start. */
  private readonly locked = new Set<string>()

  constructor(private readonly deps: GlobalChatsDeps) {
    this.loading = this.load()
  }

  loaded(): Promise<void> {
    return this.loading
  }

  /** The newest first. Chats are never changed in place. */
  list(): readonly GlobalChat[] {
    return this.chats
  }

  find(id: string): GlobalChat | undefined {
    return this.chats.find((chat) => chat.id === id)
  }

  /** `change` answers the next list. */
  edit(change: (chats: readonly GlobalChat[]) => readonly GlobalChat[]): Promise<void> {
    return this.edits.run(async () => {
      await this.loading
      const next = change(this.chats)
      try {
        await this.save(next)
        this.chats = next
        this.saveError = undefined
      } catch (error) {
        this.saveError = `Не удалось сохранить чаты: ${userMessage(error)}`
        throw error
      } finally {
        this.deps.changed()
      }
    })
  }

  change(id: string, change: (chat: GlobalChat) => GlobalChat): Promise<void> {
    return this.edit((chats) => {
      if (!chats.some((chat) => chat.id === id)) throw new Error('Чат не найден')
      return chats.map((chat) => (chat.id === id ? change(chat) : chat))
    })
  }

  /** Writes only what differs from the present chats. */
  private async save(next: readonly GlobalChat[]) {
    const changed = this.together ? next : next.filter((chat) => !this.chats.includes(chat))
    const replaced = [this.together ?? '', ...changed.map((chat) => this.fileOf(chat))]
    if (replaced.some((file) => this.locked.has(file))) throw new Error('файл чатов не читается')
    for (const chat of changed) await writeJsonAtomic(this.fileOf(chat), chat, { pretty: false })
    const kept = new Set(next.map(({ id }) => id))
    for (const chat of this.chats) if (!kept.has(chat.id)) await removeFile(this.fileOf(chat))
    if (this.together) await removeFile(this.together)
    this.together = undefined
  }

  private fileOf({ id }: GlobalChat): string {
    return join(this.deps.folder, `${id.replace(/[^\w-]/g, '')}.json`)
  }

  private async load() {
    const { folder } = this.deps
    const present = await readdir(folder).catch(() => []) // no chats yet
    // A chat may have lost its file and still have its backup.
    const names = new Set(present.map((name) => name.replace(/\.bak$/, '')))
    const files = [...names].filter((name) => name.endsWith('.json')).map((name) => join(folder, name))
    const found = await Promise.all(files.map((file) => this.read(file, storedChat)))
    this.chats = found.filter((chat) => chat !== null).sort(newestFirst)
    await this.takeApart(`${folder}.json`)
  }

  /** What makes no sense stays beside as a copy, so the user hears of it once and not at every start. */
  private async read<T>(path: string, normalize: (value: unknown, after: AfterRestart) => T | null) {
    const { value, blocked } = await readWithBackup(path, (stored) => normalize(stored, this.deps))
    if (blocked) this.locked.add(path)
    else if (!value && existsSync(path) && damagedFile(path)) await removeFile(path)
    return value
  }

  private async takeApart(together: string) {
    const value = await this.read(together, storedTogether)
    if (!value) return
    const added = value.filter(({ id }) => !this.chats.some((chat) => chat.id === id))
    this.chats = [...this.chats, ...added].sort(newestFirst)
    this.together = together
    await this.save(this.chats).catch((error) => {
      console.error('[YeltoAgent/global] чаты остаются в одном файле:', error)
    })
  }
}
