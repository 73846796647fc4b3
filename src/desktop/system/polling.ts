export interface Polling {
  /** Polls from now on, and stops so much later unless it is called again. */
  continueFor(ms: number): void
  stop(): void
}

/** Polling that rests while nothing happens: waking the processes is most of an idle application's CPU time. */
export function createPolling(poll: () => unknown, everyMs: number): Polling {
  let timer: NodeJS.Timeout | undefined
  let until = 0
  const stop = () => {
    clearInterval(timer)
    timer = undefined
  }
  return {
    continueFor(ms) {
      until = performance.now() + ms
      timer ??= setInterval(() => {
        if (performance.now() >= until) stop()
        poll()
      }, everyMs).unref()
    },
    stop,
  }
}
