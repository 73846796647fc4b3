import type { InPage, ListedPane, ListedWorkspace } from '#bridge'

/** Missing fields: the window, the workspace or the pane is gone. */
export interface ListedPlace {
  workspace?: ListedWorkspace
  pane?: ListedPane
}

/** Looks a pane up in the main window's workspaces; one that is gone leaves its workspace `workspaceId`. */
export async function listedPane(inPage: InPage, paneId: string, workspaceId: string): Promise<ListedPlace> {
  const { workspaces } = await inPage('list', {}).catch(() => ({ workspaces: [] }))
  for (const workspace of workspaces) {
    const pane = workspace.panes.find(({ id }) => id === paneId)
    if (pane) return { workspace, pane }
  }
  return { workspace: workspaces.find(({ id }) => id === workspaceId) }
}
