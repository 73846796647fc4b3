import type { Pane, Workspace } from './types.ts'

export interface PanePlace {
  workspace: Workspace
  pane: Pane
}

/** A pane wherever it is. */
export function findPane(workspaces: readonly Workspace[], paneId: string): PanePlace | undefined {
  for (const workspace of workspaces) {
    const pane = workspace.panes.find(({ id }) => id === paneId)
    if (pane) return { workspace, pane }
  }
  return undefined
}
