import { getPopoutWorkspaceId } from '#pages/kit/system'
import { showCodeScreen } from '#pages/model/modes'
import { useStore } from './store.ts'

/** Brings a pane into view, wherever its workspace is. */
export function gotoPane(workspaceId: string, paneId: string): void {
  const { workspaces, poppedOut, setWorkspaceArchived, setActiveWorkspace, setActivePane } = useStore.getState()
  const workspace = workspaces.find(({ id }) => id === workspaceId)
  if (!workspace) return
  // The workspace's own window chooses the pane itself; any other can only bring that window up.
  if (poppedOut.includes(workspaceId) && getPopoutWorkspaceId() !== workspaceId) {
    void yelto.popoutWorkspace?.(workspaceId)
    return
  }
  showCodeScreen()
  if (workspace.archived) setWorkspaceArchived(workspaceId, false)
  setActiveWorkspace(workspaceId)
  setActivePane(workspaceId, paneId)
}
