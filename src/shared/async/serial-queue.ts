export interface SerialQueue {
  /** Starts the job when all earlier ones have ended, however they ended. Its failure reaches this caller only. */
  run<T>(job: () => T | Promise<T>): Promise<T>
  /** Resolves when the jobs that were added so far have ended. Never rejects. */
  settled(): Promise<void>
}

/** Runs jobs one at a time, in the order in which they were added. */
export function serialQueue(): SerialQueue {
  let last = Promise.resolve()
  const ignore = () => {}
  return {
    run(job) {
      const result = last.then(job)
      last = result.then(ignore, ignore)
      return result
    },
    settled: () => last,
  }
}
