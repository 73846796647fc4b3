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

/** A sleep uses up at most this much of a limit. */
const AWAKE_STEP_MS = 10_000

/**
 * For the time limit of work on this machine: the timer stands still while the machine sleeps, as the work does. Except on
 * Linux, an ordinary one goes on, and would end the work at waking. It does not keep the process alive: the work does.
 */
export function afterAwake(ms: number, action: () => void): { cancel(): void } {
  let left = ms
  let timer: NodeJS.Timeout
  const wait = () => {
    const step = Math.min(left, AWAKE_STEP_MS)
    left -= step
    timer = setTimeout(left > 0 ? wait : action, step).unref()
  }
  wait()
  return { cancel: () => clearTimeout(timer) }
}

export const pause = (clock: Clock, ms: number): Promise<void> => new Promise((resolve) => clock.after(ms, resolve))
