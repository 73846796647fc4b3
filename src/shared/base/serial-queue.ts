export interface SerialQueue {
  /** Starts the job when all earlier ones have ended, however they ended. */
  run<T>(job: () => T | Promise<T>): Promise<T>
  /** Resolves when the jobs that were added so far have ended. Never rejects. */
  settled(): Promise<void>
  /** As `settled`, but rejects when the last job failed: for jobs of which each replaces the work of the one before. */
  outcome(): Promise<void>
}

const ignore = () => {}

/** Runs jobs one at a time, in the order in which they were added. */
export function serialQueue(): SerialQueue {
  let last: Promise<unknown> = Promise.resolve()
  const settled = () => last.then(ignore, ignore)
  return {
    run(job) {
      const start = () => job()
      const result = last.then(start, start)
      last = result
      return result
    },
    settled,
    outcome: () => last.then(ignore),
  }
}

/** One serial queue for each key, such as a pane's id. A key whose jobs have all ended leaves nothing behind. */
export function serialQueues() {
  const queues = new Map<string, { queue: SerialQueue; jobs: number }>()
  return {
    /** Some job of the key runs or waits. */
    isBusy: (key: string): boolean => queues.has(key),
    /** Resolves when the jobs that were added so far have ended. Never rejects. */
    async settled(): Promise<void> {
      await Promise.all([...queues.values()].map(({ queue }) => queue.settled()))
    },
    run<T>(key: string, job: () => T | Promise<T>): Promise<T> {
      const entry = queues.get(key) ?? { queue: serialQueue(), jobs: 0 }
      queues.set(key, entry)
      entry.jobs++
      return entry.queue.run(job).finally(() => {
        if (--entry.jobs === 0) queues.delete(key)
      })
    },
  }
}

interface StoppableQueue {
  queue: SerialQueue
  stop: AbortController
  running: boolean
  waiting: number
}

/**
 * Serial queues whose jobs can be stopped. A stop aborts the signal of the job that runs, and jobs that still wait never
 * begin. What a job leaves under way when it ends can keep its signal: the next stop of the queue aborts that too.
 */
export function stoppableQueues() {
  const queues = new Map<string, StoppableQueue>()
  let isClosed = false

  function of(key: string): StoppableQueue {
    const known = queues.get(key) ?? { queue: serialQueue(), stop: new AbortController(), running: false, waiting: 0 }
    queues.set(key, known)
    if (isClosed) known.stop.abort()
    return known
  }

  return {
    /** Nothing comes of a job that was stopped before it began. */
    run<T>(key: string, job: (signal: AbortSignal) => T | Promise<T>): Promise<T | undefined> {
      const entry = of(key)
      const { signal } = entry.stop
      entry.waiting++
      return entry.queue.run(async () => {
        entry.waiting--
        if (signal.aborted) return undefined
        entry.running = true
        try {
          return await job(signal)
        } finally {
          entry.running = false
        }
      })
    },
    stateOf(key: string): { running: boolean; waiting: number } {
      const { running = false, waiting = 0 } = queues.get(key) ?? {}
      return { running, waiting }
    },
    /** For what is under way without a job: the next stop of the queue aborts that too. */
    signalOf: (key: string): AbortSignal => of(key).stop.signal,
    stop(key: string): void {
      const entry = of(key)
      const { stop } = entry
      entry.stop = new AbortController()
      stop.abort()
    },
    /** Stops all jobs, and lets none begin any more. */
    close(): void {
      isClosed = true
      for (const { stop } of queues.values()) stop.abort()
    },
  }
}
