import { createContext, useContext } from 'react'
import type { PaneBodyProps } from '#pages/model/parts'
import { useStore } from '#pages/model/workspaces'

/** Whether the workspace around a view is on screen: visited workspaces stay mounted while hidden. */
export const WorkspaceVisibility = createContext(true)

export const useWorkspaceVisible = (): boolean => useContext(WorkspaceVisibility)

/** Whether the window shows this view of the pane: another one may be maximised over it. */
export function usePaneShown({ pane, workspaceId, mirror }: PaneBodyProps): boolean {
  const maximized = useStore(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId)?.maximizedPaneId)
  const coveredByMax = !mirror && !!maximized && maximized !== pane.id
  return useWorkspaceVisible() && !coveredByMax
}
