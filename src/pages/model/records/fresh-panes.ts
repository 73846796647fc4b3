// Panes whose first launch starts a new agent session; every other pane resumes the session it has.
const freshPanes = new Set<string>()

export const isFreshPane = (paneId: string): boolean => freshPanes.has(paneId)

export function noteFreshPane(paneId: string): void {
  freshPanes.add(paneId)
}

/** Also for a pane that is gone: its mark must not outlive it. */
export function markPaneLaunched(paneId: string): void {
  freshPanes.delete(paneId)
}
