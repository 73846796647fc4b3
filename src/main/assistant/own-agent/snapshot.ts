import type { CommandAnswer, ListedWorkspace } from '#bridge'

/** What a command may refer to. The active workspace is that of the window in which it is given. */
export type Snapshot = CommandAnswer<'list'>

export const activeIn = ({ workspaces, activeWorkspaceId }: Snapshot): ListedWorkspace | undefined =>
  workspaces.find(({ id }) => id === activeWorkspaceId)
