import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { sameFolder } from '#shared/base'
import type { InstallScope } from '#shared/library/items'

/** A pane with Claude Code that a change of the library concerns. */
export interface ClaudePaneInfo {
  paneId: string
  title: string
  workspaceName: string
  /** The pane's agent works or waits for the user. One that has only started does neither. */
  working: boolean
}

export interface ChangedPlace {
  scope: InstallScope
  workspaceId?: string
}

export function claudePanes({ scope, workspaceId }: ChangedPlace): ClaudePaneInfo[] {
  const { statuses } = useAgentStatusStore.getState()
  const { workspaces } = useStore.getState()
  const project = workspaces.find(({ id }) => id === workspaceId)
  return workspaces
    .filter(({ root }) => scope === 'user' || (project && sameFolder(root, project.root)))
    .flatMap(({ name, panes }) =>
      panes
        .filter(({ agent }) => agent === 'claude')
        .map(({ id, title }) => ({
          paneId: id,
          title,
          workspaceName: name,
          working: (statuses[id]?.status ?? 'idle') !== 'idle',
        })),
    )
}

const isLive = async ({ paneId }: ClaudePaneInfo): Promise<boolean> => (await yelto.ptyHas(paneId)) ?? false

/** The panes whose process runs. */
export async function liveOnly(panes: readonly ClaudePaneInfo[]): Promise<ClaudePaneInfo[]> {
  const live = await Promise.all(panes.map((pane) => isLive(pane).catch(() => false)))
  return panes.filter((_, at) => live[at])
}
