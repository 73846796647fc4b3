/** The longest delay that a timer can hold; a longer one would fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/**
 * The outcome of `work`, or after `ms` whatever `onLate` returns or throws. The work is not stopped, and a failure
 * that comes too late is dropped. No timer is left behind.
 */
export function withDeadline<T, Late>(work: T | Promise<T>, ms: number, onLate: () => Late): Promise<T | Late> {
  if (ms > LONGEST_TIMER_MS) return Promise.resolve(work)
  let timer: ReturnType<typeof setTimeout>
  const late = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, ms)
  }).then(onLate)
  return Promise.race([work, late]).finally(() => clearTimeout(timer))
}

/** Waits until the work has settled, whatever came of it, or the time is up. */
export async function settledWithin(work: Promise<unknown>, ms: number): Promise<void> {
  await withDeadline(Promise.allSettled([work]), ms, () => {})
}
