import { objectOrEmpty, onlyObjects, textOnly } from '#shared/base'

/** A pane as the main window knows it; fields are missing when the window, the workspace or the pane is. */
export interface ListedPane {
  title?: string
  cwd?: string
  /** The workspace's root folder. */
  root?: string
}

/** Looks a pane up in the main window's workspaces; one that moved away leaves its workspace `workspaceId`. */
export async function listedPane(
  inPage: (command: string, payload: object) => Promise<unknown>,
  paneId: string,
  workspaceId: string,
): Promise<ListedPane> {
  const { workspaces } = objectOrEmpty(await inPage('list', {}).catch(() => undefined))
  const all = onlyObjects(workspaces)
  const paneIn = ({ panes }: Record<string, unknown>) => onlyObjects(panes).find(({ id }) => id === paneId)
  const workspace = all.find(paneIn) ?? all.find(({ id }) => id === workspaceId)
  const pane = workspace && paneIn(workspace)
  return { title: textOnly(pane?.title), cwd: textOnly(pane?.cwd), root: textOnly(workspace?.root) }
}
