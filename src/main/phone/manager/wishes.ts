import type { PhonePrefs } from './prefs.ts'

/** What the user wants of a phone; nothing yet of one that was never connected. */
export type Wish =
  /**
   * Somebody connected the phone: when it comes back, it is connected again. Until then the pages miss it by this name,
   * or not at all when the name is empty.
   */
  | { kind: 'connected'; missedAs: string }
  /** The user has let go of the phone: nothing connects it again but a request, not even after a restart. */
  | { kind: 'released' }

export type Wishes = ReturnType<typeof createWishes>

/** By the phone's id. A wish outlives the connection: it holds for a phone that vanishes and comes back. */
export function createWishes(prefs: PhonePrefs) {
  const wishes = new Map<string, Wish>(prefs.released().map((id) => [id, { kind: 'released' }]))
  return {
    get: (id: string) => wishes.get(id),
    all: () => [...wishes],
    set(id: string, wish: Wish) {
      wishes.set(id, wish)
      prefs.setReleased(id, wish.kind === 'released')
    },
    forget(id: string) {
      wishes.delete(id)
      prefs.setReleased(id, false)
    },
  }
}
