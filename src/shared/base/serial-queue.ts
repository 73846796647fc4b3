export interface SerialQueue {
  /** Starts the job when all earlier ones have ended, however they ended. */
  run<T>(job: () => T | Promise<T>): Promise<T>
  /** Resolves when the jobs that were added so far have ended. Never rejects. */
  settled(): Promise<void>
  /** The same, but rejects when the last of them failed: for jobs of which each replaces the work of the one before. */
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
