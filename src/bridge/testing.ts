import type { Member } from './members.ts'
import { bridgeTable } from './table/index.ts'
import type { Yelto } from './types.ts'

// For tests that put the real bridge between a page and a request table.
export { installBridge } from './main.ts'
export { bridgeTable, type Member }

type Members = Required<Yelto>
type Subscription = Extract<keyof Members, `on${string}`>
type Heard<Key extends Subscription> = Members[Key] extends (callback: (...values: infer Values) => void) => unknown
  ? Values
  : never

export interface FakeBridge {
  /** Sends the page an event. */
  emit<Key extends Subscription>(key: Key, ...values: Heard<Key>): void
  listenerCount(key: Subscription): number
}

type Callback = (...values: unknown[]) => void

/**
 * Gives the page a new `yelto` in place of the main process. Every subscription is there, and of the other members only
 * the given ones.
 */
export function fakeBridge<Served extends Yelto>(
  served?: Served & Record<Exclude<keyof Served, keyof Yelto>, never>,
): FakeBridge {
  const listeners = new Set<{ key: string; callback: Callback }>()
  const subscribe = (key: string) => (callback: Callback) => {
    const listener = { key, callback }
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
  const events = Object.entries<Member>(bridgeTable).filter(([, { kind }]) => kind === 'event')
  globalThis.yelto = { ...Object.fromEntries(events.map(([key]) => [key, subscribe(key)])), ...served }

  const listenersOf = (key: Subscription) => [...listeners].filter((listener) => listener.key === key)
  return {
    emit(key, ...values) {
      for (const { callback } of listenersOf(key)) callback(...values)
    },
    listenerCount: (key) => listenersOf(key).length,
  }
}
