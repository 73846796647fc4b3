import { afterAwake } from '#main/base/timing'
import {
  type ChatEvent,
  type ChatMeta,
  NOBODY_ANSWERED,
  type PermissionDecision,
  UNATTENDED_MINUTES,
} from '#shared/programs/chats'
import { isAwaited } from './meta.ts'

const UNATTENDED_PERMISSION_MS = UNATTENDED_MINUTES * 60_000

const DENIAL: PermissionDecision = { behavior: 'deny', message: NOBODY_ANSWERED }

interface UnattendedTurn {
  /** Of its open requests. */
  limits: Map<string, { cancel(): void }>
  hasRefused?: boolean
}

/**
 * Denies in time the requests of a turn that no one watches, of a routine, say: whoever waits for its end would wait for ever.
 * In the user's own chat nobody does, and a request waits for him, also when an agent has sent the turn.
 */
export class UnattendedRequests {
  /** By chat, from the beginning of such a turn to that of the next one: helpers that work on may ask after its end. */
  private readonly turns = new Map<string, UnattendedTurn>()

  constructor(private readonly respond: (chatId: string, requestId: string, decision: PermissionDecision) => unknown) {}

  follow(event: ChatEvent, meta: ChatMeta): void {
    const { type, chatId } = event
    if (type === 'turn.start' || type === 'turn.end') {
      const goesOn = type === 'turn.end' || event.source === 'self'
      const isUnattended = goesOn
        ? this.turns.has(chatId)
        : event.source === 'routine' || (event.source === 'agent' && isAwaited(meta))
      this.forget(chatId)
      if (isUnattended) this.turns.set(chatId, { limits: new Map() })
    }
    const turn = this.turns.get(chatId)
    if (!turn || !('requestId' in event)) return
    turn.limits.get(event.requestId)?.cancel()
    if (type !== 'permission.request') return
    const deny = () => {
      turn.hasRefused = true
      this.respond(chatId, event.requestId, DENIAL)
    }
    turn.limits.set(event.requestId, afterAwake(UNATTENDED_PERMISSION_MS, deny))
  }

  /** Whether a request since the turn's beginning was denied because nobody answered. */
  hasRefused(chatId: string): boolean {
    return this.turns.get(chatId)?.hasRefused ?? false
  }

  forget(chatId: string): void {
    for (const limit of this.turns.get(chatId)?.limits.values() ?? []) limit.cancel()
    this.turns.delete(chatId)
  }
}
