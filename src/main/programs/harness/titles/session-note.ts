export interface SessionNoteDeps {
  /** the conversation that the pane is linked to; `spawnAt` changes with its process and its session */
  linkOf(paneId: string): { sessionId?: string; spawnAt: number } | undefined
  /** Tells the main window in which session the pane goes on. */
  deliver(paneId: string, sessionId: string): void
}

/** Follows panes whose programs go on in other sessions, and tells of each change once. */
export function createSessionNote({ linkOf, deliver }: SessionNoteDeps) {
  /** On the way to the pane's link, which knows better once its `spawnAt` is another. */
  const told = new Map<string, { sessionId: string; spawnAt?: number }>()
  return (paneId: string, sessionId: string): void => {
    const link = linkOf(paneId)
    const last = told.get(paneId)
    if (sessionId === (last && last.spawnAt === link?.spawnAt ? last : link)?.sessionId) return
    told.set(paneId, { sessionId, spawnAt: link?.spawnAt })
    deliver(paneId, sessionId)
  }
}
