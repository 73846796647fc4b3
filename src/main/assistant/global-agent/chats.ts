import { randomUUID } from 'node:crypto'
import { copyFile } from 'node:fs/promises'
import type { GlobalChat, GlobalMessage } from '#shared/assistant'
import { messageOf, objectOrEmpty, onlyObjects, serialQueue } from '#shared/base'
import { readWithBackup, writeJsonAtomic } from '#shared/platform'

const CLOSED = 'Приложение было закрыто. Отправьте задачу повторно после проверки воркспейса.'

type NewMessage = GlobalMessage extends infer Kind ? (Kind extends unknown ? Omit<Kind, 'id' | 'at'> : never) : never

export const withMessage = (chat: GlobalChat, message: NewMessage, id: string = randomUUID()): GlobalChat => {
  const at = Date.now()
  const added = { id, at, ...message } as GlobalMessage
  return { ...chat, messages: [...chat.messages, added], ...(message.kind !== 'note' && { updatedAt: at }) }
}

function storedChats(value: unknown): GlobalChat[] | null {
  const { chats } = objectOrEmpty(value)
  if (!Array.isArray(chats)) return null
  const sound = onlyObjects(chats).filter(
    ({ id, messages, tasks }) => typeof id === 'string' && Array.isArray(messages) && Array.isArray(tasks),
  ) as unknown as GlobalChat[]
  return sound.map((chat) => ({
    ...chat,
    tasks: chat.tasks.map((task) =>
      task.state === 'queued' || task.state === 'running' ? { ...task, state: 'interrupted', error: CLOSED } : task,
    ),
  }))
}

export interface GlobalChatsDeps {
  path: string
  /** After every change, and after a save that failed. */
  changed(): void
}

/** The chats of the global agent. A change counts once it is on the disk, and not before. */
export class GlobalChats {
  saveError?: string
  private chats: readonly GlobalChat[] = []
  private readonly edits = serialQueue()
  private readonly loading: Promise<void>
  /** The file is there and cannot be read: nothing may take its place. */
  private blocked = false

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
        if (this.blocked) throw new Error('файл чатов не читается')
        await writeJsonAtomic(this.deps.path, { chats: next })
        this.chats = next
        this.saveError = undefined
      } catch (error) {
        this.saveError = `Не удалось сохранить чаты: ${messageOf(error)}`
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

  private async load() {
    const { path } = this.deps
    const { value, blocked } = await readWithBackup(path, storedChats)
    this.blocked = blocked
    this.chats = value ?? []
    // A damaged file is kept: the first change takes its place.
    if (!value && !blocked) await copyFile(path, `${path}.broken-${Date.now()}`).catch(() => {})
  }
}
