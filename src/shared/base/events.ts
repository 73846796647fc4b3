type EventMap<Map> = { [E in keyof Map]: unknown[] }

/** Ends a subscription; calling it twice is harmless. */
export type Unsubscribe = () => void

/** The side of `Events` that others get: they may listen, only the owner emits. */
export interface EventSource<Map extends EventMap<Map>> {
  on<E extends keyof Map>(event: E, listener: (...args: Map[E]) => void): Unsubscribe
}

export interface Events<Map extends EventMap<Map>> extends EventSource<Map> {
  emit<E extends keyof Map>(event: E, ...args: Map[E]): void
}

/** Listeners run at once, in the order in which they subscribed. `tag` names the owner in the log. */
export function createEvents<Map extends EventMap<Map>>(tag: string): Events<Map> {
  // A list is replaced, never changed: emitting needs no copy, and a listener may unsubscribe while it runs.
  const listeners: { [E in keyof Map]?: readonly { listener(...args: Map[E]): void }[] } = {}
  return {
    on(event, listener) {
      // An entry of its own each time: one function may subscribe twice.
      const entry = { listener }
      listeners[event] = [...(listeners[event] ?? []), entry]
      return () => {
        listeners[event] = listeners[event]?.filter((other) => other !== entry)
      }
    },
    emit(event, ...args) {
      for (const { listener } of listeners[event] ?? []) {
        // One listener's mistake must not keep the others from hearing of a crash or a close.
        try {
          listener(...args)
        } catch (error) {
          console.error(`[${tag}] ${String(event)}:`, error)
        }
      }
    },
  }
}
