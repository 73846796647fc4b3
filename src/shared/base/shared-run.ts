/** Callers that ask for the same while it is under way share one run. */
export function sharedRuns<T>(): (key: string, work: () => Promise<T>) => Promise<T> {
  const running = new Map<string, Promise<T>>()
  return (key, work) => {
    const shared = running.get(key)
    if (shared) return shared
    const started = work().finally(() => running.delete(key))
    running.set(key, started)
    return started
  }
}

/** As `sharedRuns`, for a single kind of work. */
export function sharedRun<T>(work: () => Promise<T>): () => Promise<T> {
  const share = sharedRuns<T>()
  return () => share('', work)
}
