import type { PhoneInputEvent } from '#shared/phone'
import { mergeInput } from './merge-input.ts'

/** More taps than this nobody remembers having made. */
const MOST_WAITING = 24
/** A scroll that waits longer is dropped: the user has seen that nothing moved, and has scrolled again. */
const SCROLL_LASTS_MS = 3000

interface InputQueueDeps {
  /** False once the phone takes no commands: what waits is dropped. */
  usable(): boolean
  /** Never rejects. */
  perform(event: PhoneInputEvent): Promise<void>
  /** How many inputs wait or run. */
  onPending(count: number): void
}

/**
 * Carries out one input after the other. An iPhone takes half a second for each: what comes meanwhile is joined, so
 * that the phone doesn't fall further and further behind the hand.
 */
export function createInputQueue({ usable, perform, onPending }: InputQueueDeps) {
  let waiting: { event: PhoneInputEvent; at: number }[] = []
  let working = false

  async function work() {
    working = true
    for (let item = waiting.shift(); item; item = waiting.shift()) {
      if (!usable()) waiting = []
      else if (item.event.t !== 'scroll' || Date.now() - item.at <= SCROLL_LASTS_MS) {
        onPending(waiting.length + 1)
        await perform(item.event)
      }
    }
    working = false
    onPending(0)
  }

  return function add(event: PhoneInputEvent): void {
    const last = waiting.at(-1)
    const merged = last && mergeInput(last.event, event)
    if (merged) last.event = merged
    else waiting = [...waiting, { event, at: Date.now() }].slice(-MOST_WAITING)
    onPending(waiting.length + Number(working))
    if (!working) void work()
  }
}
