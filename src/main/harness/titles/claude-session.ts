import { UUID } from '#shared/harness'

export interface ClaudeSessionDeps {
  /** the conversation that the pane is linked to */
  linkOf(paneId: string): { provider: string; sessionId?: string } | undefined
  /** Tells the main window in which session the pane goes on. */
  deliver(paneId: string, sessionId: string): void
}

/** Follows a pane whose Claude Code went on in another session. */
export function createNoteClaudeSession({ linkOf, deliver }: ClaudeSessionDeps) {
  const bound = new Map<string, string>()
  return (paneId: string, sessionId: string): void => {
    const link = linkOf(paneId)
    if (!UUID.test(sessionId) || link?.provider !== 'claude' || !link.sessionId) return
    if (sessionId === (bound.get(paneId) ?? link.sessionId)) return
    bound.set(paneId, sessionId)
    deliver(paneId, sessionId)
  }
}
