import { useShallow } from 'zustand/react/shallow'
import { activePaneId } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'

const isActivePane = (workspace: Workspace, paneId: string): boolean => activePaneId(workspace) === paneId

/** What a pane's frame shows of its workspace: a change of the neighbours draws no other frame anew. */
export function usePanePlace(workspaceId: string, paneId: string) {
  return useStore(
    useShallow(({ workspaces }) => {
      const workspace = workspaces.find(({ id }) => id === workspaceId)
      const maximized = workspace?.maximizedPaneId === paneId
      return {
        root: workspace?.root ?? '',
        active: !!workspace && isActivePane(workspace, paneId),
        maximized,
        canMaximize: maximized || (workspace?.panes.length ?? 0) > 1,
      }
    }),
  )
}
