/** Time as the services of the harness see it. */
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
