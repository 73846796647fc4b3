import { setImmediate as nextTurn } from 'node:timers/promises'

/** A key's way to its echo passes the main process twice, and may wait this long each time. */
const SLICE_MS = 4

/** Lets long work give way to everything else: `if (pacer.due()) await pacer.rest()`. */
export function createPacer() {
  let since = performance.now()
  return {
    due: (): boolean => performance.now() - since >= SLICE_MS,
    async rest(): Promise<void> {
      await nextTurn()
      since = performance.now()
    },
  }
}

export type OnProgress = (done: number, total: number) => void

/** The items, telling after each how many have been taken. */
export function* withProgress<T>(items: readonly T[], onProgress?: OnProgress): Generator<T> {
  for (const [at, item] of items.entries()) {
    yield item
    onProgress?.(at + 1, items.length)
  }
}

/** Visits the items of a long list, giving way in between. */
export async function forEachPaced<T>(items: Iterable<T>, visit: (item: T) => void): Promise<void> {
  const pacer = createPacer()
  for (const item of items) {
    visit(item)
    if (pacer.due()) await pacer.rest()
  }
}
