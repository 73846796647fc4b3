import { vi } from 'vitest'

/** Locks that the windows of a test share. */
export function stubLocks() {
  const held = new Set<string>()
  vi.stubGlobal('navigator', {
    locks: {
      async request(name: string, _: object, act: (lock: object | null) => Promise<void>) {
        const isFree = !held.has(name)
        held.add(name)
        await act(isFree ? {} : null)
      },
    },
  })
}
