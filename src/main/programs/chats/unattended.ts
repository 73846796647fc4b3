import type { ChatEvent, PermissionDecision } from '#shared/programs/chats'

const UNATTENDED_PERMISSION_MS = 30 * 60_000

const DENIAL: PermissionDecision = {
  behavior: 'deny',
  message: `Человек не ответил на запрос за ${UNATTENDED_PERMISSION_MS / 60_000} мин — действие отклонено. Заверши ход без него или опиши, что нужно разрешить.`,
}

/** Denies in time the requests of a turn that no one watches, of a routine, say: it would keep its place for ever. */
export class UnattendedRequests {
  /** By chat, for the length of such a turn: the timers of its open requests. */
  private readonly turns = new Map<string, Map<string, NodeJS.Timeout>>()

  constructor(private readonly respond: (chatId: string, requestId: string, decision: PermissionDecision) => unknown) {}

  follow(event: ChatEvent): void {
    const { type, chatId } = event
    if (type === 'turn.start' || type === 'turn.end') this.forget(chatId)
    if (type === 'turn.start' && (event.source === 'routine' || event.source === 'agent')) {
      this.turns.set(chatId, new Map())
    }
    const timers = this.turns.get(chatId)
    if (!timers || !('requestId' in event)) return
    clearTimeout(timers.get(event.requestId))
    if (type !== 'permission.request') return
    const deny = () => this.respond(chatId, event.requestId, DENIAL)
    timers.set(event.requestId, setTimeout(deny, UNATTENDED_PERMISSION_MS).unref())
  }

  forget(chatId: string): void {
    for (const timer of this.turns.get(chatId)?.values() ?? []) clearTimeout(timer)
    this.turns.delete(chatId)
  }
}
