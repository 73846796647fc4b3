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

export const pause = (clock: Clock, ms: number): Promise<void> => new Promise((resolve) => clock.after(ms, resolve))
