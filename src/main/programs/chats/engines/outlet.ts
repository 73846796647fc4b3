import type { ChatEngineId, ChatEventBody, PermissionDecision } from '#shared/programs/chats'
import type { ChatEngineConfig } from '../engine.ts'
import { explain } from '../failures.ts'

export type Emit = (event: ChatEventBody) => void

/** The program's last words may be the failure itself. */
function explained(engine: ChatEngineId, event: ChatEventBody): ChatEventBody {
  if (event.type !== 'turn.end' || event.status !== 'error' || !event.error || event.failure) return event
  return { ...event, ...explain(engine, event.error), text: event.text === event.error ? undefined : event.text }
}

/** The way out for the events of one engine; it also knows when the engine last did anything. */
export function createOutlet(engine: ChatEngineId, { chatId, onEvent }: ChatEngineConfig) {
  let lastActivity = Date.now()
  const touch = () => {
    lastActivity = Date.now()
  }
  const tell: Emit = (event) => {
    try {
      onEvent({ ...explained(engine, event), chatId, ts: lastActivity })
    } catch (error) {
      console.error(`[chat/${engine}] обработчик события упал:`, error)
    }
  }
  /** Texts that an empty one takes back, since the program says them anew. They are shown until it does. */
  let takenBack: ChatEventBody[] = []
  const emit: Emit = (event) => {
    touch()
    if (event.type === 'text.final' && !event.text) {
      takenBack.push(event)
      return
    }
    if (event.type === 'turn.end') takenBack = []
    if (event.type === 'text.final' || event.type === 'text.delta') takenBack.splice(0).forEach(tell)
    tell(event)
  }
  return {
    emit,
    touch,
    lastActivity: () => lastActivity,

    /** Closes requests that nobody waits for any more. Each leaves `open` before its event is sent. */
    decline(open: Map<string, unknown>, ids: Iterable<string> = open.keys(), decision: PermissionDecision = DENY) {
      for (const requestId of [...ids]) {
        if (open.delete(requestId)) emit({ type: 'permission.resolved', requestId, decision, by: 'stop' })
      }
    },
  }
}

export const DENY = { behavior: 'deny' } as const

/** Ends the id of a request that the human is shown once more: the id of the first card is used up. */
export const AGAIN = '+'
