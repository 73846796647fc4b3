import type { ExecutionStore } from '#executor/operations'
import type { ChatAttention } from '#main/programs/chats'
import type { Unheard } from '#shared/team/executor'
import { isBusy, type TaskRecord } from '#shared/team/tasks'

const isOver = ({ reason }: ChatAttention) => reason === 'done' || reason === 'error'

/** Keeps what calls for the user, for a main process that starts anew: the one before may have died with it. */
export class UnheardNews {
  /** Both with the place in the log where it was told. */
  private readonly attention = new Map<string, { item: ChatAttention; at: number }>()
  private readonly changes = new Map<string, number>()

  constructor(private readonly store: Pick<ExecutionStore, 'heard' | 'cursor'>) {}

  called(chatId: string, item: ChatAttention): void {
    this.attention.set(chatId, { item, at: this.store.cursor() })
  }

  goesOn(chatId: string): void {
    this.attention.delete(chatId)
  }

  changed(taskId: string): void {
    this.changes.set(taskId, this.store.cursor())
  }

  among(tasks: readonly TaskRecord[]): Unheard<ChatAttention> {
    const { heard } = this.store
    const open = [...this.attention.values()].filter(({ item, at }) => !isOver(item) || at > heard)
    const rested = tasks.filter(({ id, status }) => !isBusy(status) && (this.changes.get(id) ?? 0) > heard)
    return { attention: open.map(({ item }) => item), tasks: rested.map(({ id }) => id) }
  }
}
