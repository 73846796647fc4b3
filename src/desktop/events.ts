import type { Unsubscribe } from './types.ts'

type EventMap<Map> = { [E in keyof Map]: unknown[] }

export interface Events<Map extends EventMap<Map>> {
  on<E extends keyof Map>(event: E, listener: (...args: Map[E]) => void): Unsubscribe
  emit<E extends keyof Map>(event: E, ...args: Map[E]): void
}

export function createEvents<Map extends EventMap<Map>>(): Events<Map> {
  const listeners: { [E in keyof Map]?: Set<(...args: Map[E]) => void> } = {}
  return {
    on(event, listener) {
      // A listener of its own each time: one function may subscribe twice.
      const own: typeof listener = (...args) => listener(...args)
      const all = listeners[event] ?? new Set()
      listeners[event] = all
      all.add(own)
      return () => void all.delete(own)
    },
    emit(event, ...args) {
      for (const listener of [...(listeners[event] ?? [])]) {
        // One listener's mistake must not keep the others from hearing of a crash or a close.
        try {
          listener(...args)
        } catch (error) {
          console.error(`[desktop] ${String(event)}:`, error)
        }
      }
    },
  }
}
