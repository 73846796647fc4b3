/** The longest delay that a timer can hold; a longer one would fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1
/** A timer that is so late tells that the whole process stood still, as on a busy machine. */
const STOOD_STILL_MS = 20

type Later = (action: () => void) => unknown
/** Node runs its timers before it reads anything; a page has no such turn, and its timers wait among the other events. */
const afterReading: Later = (globalThis as { setImmediate?: Later }).setImmediate ?? setTimeout

/**
 * The outcome of `work`, or after `ms` whatever `onLate` returns or throws. The work is not stopped, and a failure
 * that comes too late is dropped. No timer is left behind. What has arrived while the process stood still is in time.
 */
export function withDeadline<T, Late>(work: T | Promise<T>, ms: number, onLate: () => Late): Promise<T | Late> {
  if (ms > LONGEST_TIMER_MS) return Promise.resolve(work)
  let timer: ReturnType<typeof setTimeout>
  let isOver = false
  const end = performance.now() + ms
  const late = new Promise<void>((resolve) => {
    timer = setTimeout(() => {
      if (performance.now() - end < STOOD_STILL_MS) resolve()
      else afterReading(() => isOver || resolve())
    }, ms)
  }).then(onLate)
  return Promise.race([work, late]).finally(() => {
    isOver = true
    clearTimeout(timer)
  })
}

/**
 * For `AbortSignal.any`, beside other signals. Node 20 collects an `AbortSignal.timeout` to which nobody listens himself, and
 * then that time never comes: whoever waits for a silent server would wait for ever.
 */
export function timeLimit(ms: number): AbortSignal {
  const signal = AbortSignal.timeout(ms)
  signal.addEventListener('abort', () => {})
  return signal
}

/** Waits until the work has settled, whatever came of it, or the time is up. */
export async function settledWithin(work: Promise<unknown>, ms: number): Promise<void> {
  await withDeadline(Promise.allSettled([work]), ms, () => {})
}
