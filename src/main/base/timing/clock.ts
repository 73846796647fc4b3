/** Time as services see it, so that tests can hold it. */
export interface Clock {
  now(): number
  /** The timer does not keep the process alive. */
  after(ms: number, action: () => void): { cancel(): void }
}

export const systemClock: Clock = {
  now: () => Date.now(),
  after(ms, action) {
    const timer = setTimeout(action, ms)
    timer.unref()
    return { cancel: () => clearTimeout(timer) }
  },
}

/** For times that are only compared with each other: nobody sets it, as happens to the system's. */
export const steadyClock: Clock = { ...systemClock, now: () => performance.now() }

const LOOK_MS = 30_000
/** When nothing has looked for so long, the machine was asleep. */
const SLEPT_MS = 2 * LOOK_MS

/** Answers a time that stands still while the machine sleeps. The system's steady clock does so on Linux alone. */
export function awakeClock(read = () => performance.now()): () => number {
  let [last, slept] = [read(), 0]
  function now(): number {
    const at = read()
    if (at - last > SLEPT_MS) slept += at - last
    last = at
    return at - slept
  }
  setInterval(now, LOOK_MS).unref()
  return now
}

export const pause = (clock: Clock, ms: number): Promise<void> => new Promise((resolve) => clock.after(ms, resolve))
