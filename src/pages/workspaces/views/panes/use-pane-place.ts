import { useShallow } from 'zustand/react/shallow'
import type { Workspace } from '#shared/state'
import { useStore } from '../../store/index.ts'

export const isActivePane = ({ activePaneId, panes }: Workspace, paneId: string): boolean =>
  (activePaneId ?? panes.at(-1)?.id) === paneId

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
