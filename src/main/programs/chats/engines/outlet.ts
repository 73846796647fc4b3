import type { ChatEngineId, ChatEventBody } from '#shared/programs/chats'
import type { ChatEngineConfig } from '../engine.ts'

export type Emit = (event: ChatEventBody) => void

/** The way out for the events of one engine; it also knows when the engine last did anything. */
export function createOutlet(engine: ChatEngineId, { chatId, onEvent }: ChatEngineConfig) {
  let lastActivity = Date.now()
  const touch = () => {
    lastActivity = Date.now()
  }
  const emit: Emit = (event) => {
    touch()
    try {
      onEvent({ ...event, chatId, ts: lastActivity })
    } catch (error) {
      console.error(`[chat/${engine}] обработчик события упал:`, error)
    }
  }
  return {
    emit,
    touch,
    lastActivity: () => lastActivity,

    /** Closes requests that nobody waits for any more. Each leaves `open` before its event is sent. */
    decline(open: Map<string, unknown>, ids: Iterable<string> = open.keys()) {
      for (const requestId of [...ids]) {
        if (open.delete(requestId)) emit({ type: 'permission.resolved', requestId, decision: DENY, by: 'stop' })
      }
    },
  }
}

export const DENY = { behavior: 'deny' } as const
