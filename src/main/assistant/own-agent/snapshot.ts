import { objectOrEmpty, onlyObjects, text, textOrEmpty } from '#shared/base'

/** What a command may refer to. */
export interface Snapshot {
  activeWorkspaceId?: string
  workspaces: SnapshotWorkspace[]
}

export interface SnapshotWorkspace {
  id: string
  name: string
  root: string
  archived: boolean
  panes: { id: string; title: string; agent: string }[]
}

/** From the answer of the page that holds the workspaces. */
export function asSnapshot(answer: unknown): Snapshot {
  const { activeWorkspaceId, workspaces } = objectOrEmpty(answer)
  return {
    activeWorkspaceId: textOrEmpty(activeWorkspaceId) || undefined,
    workspaces: onlyObjects(workspaces).map(({ id, name, root, archived, panes }) => ({
      id: text(id),
      name: text(name),
      root: text(root),
      archived: archived === true,
      panes: onlyObjects(panes).map((pane) => ({
        id: text(pane.id),
        title: text(pane.title),
        agent: text(pane.agent),
      })),
    })),
  }
}
