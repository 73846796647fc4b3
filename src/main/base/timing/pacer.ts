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

/** Few enough to be sorted by the rules of a language in one turn. */
const SORTED_AT_ONCE = 500

/** The items of a long list in order, giving way in between. */
export async function sortPaced<T>(items: readonly T[], compare: (a: T, b: T) => number): Promise<T[]> {
  const pacer = createPacer()
  async function sorted(part: readonly T[]): Promise<T[]> {
    if (pacer.due()) await pacer.rest()
    if (part.length <= SORTED_AT_ONCE) return part.toSorted(compare)
    const middle = Math.ceil(part.length / 2)
    const left = await sorted(part.slice(0, middle))
    const right = await sorted(part.slice(middle))
    const merged: T[] = []
    for (let l = 0, r = 0; merged.length < part.length; ) {
      const isLeftNext = r === right.length || (l < left.length && compare(left[l]!, right[r]!) <= 0)
      merged.push(isLeftNext ? left[l++]! : right[r++]!)
      if (merged.length % SORTED_AT_ONCE === 0 && pacer.due()) await pacer.rest()
    }
    return merged
  }
  return sorted(items)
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
