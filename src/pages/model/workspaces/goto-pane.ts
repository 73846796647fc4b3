import { getPopoutWorkspaceId } from '#pages/kit/system'
import { showCodeScreen } from '#pages/model/modes'
import { useStore } from './store.ts'

/**
 * A window of one workspace shows no other: it brings up the window that does. The main one then goes to `target`, a
 * pane or the workspace itself.
 */
function leaveFor(workspaceId: string, target: string): boolean {
  const own = getPopoutWorkspaceId()
  if (own === null || own === workspaceId) return false
  if (useStore.getState().poppedOut.includes(workspaceId)) void yelto.popoutWorkspace(workspaceId)
  else yelto.notifyActivate(target)
  return true
}

/** Brings a workspace into view. */
export function gotoWorkspace(workspaceId: string): void {
  const { workspaces, setWorkspaceArchived, setActiveWorkspace } = useStore.getState()
  const workspace = workspaces.find(({ id }) => id === workspaceId)
  if (!workspace || leaveFor(workspaceId, workspaceId)) return
  showCodeScreen()
  if (workspace.archived) setWorkspaceArchived(workspaceId, false)
  setActiveWorkspace(workspaceId)
}

/** Brings a pane into view, wherever its workspace is. */
export function gotoPane(workspaceId: string, paneId: string): void {
  const { workspaces, poppedOut, setActivePane } = useStore.getState()
  if (!workspaces.some(({ id }) => id === workspaceId) || leaveFor(workspaceId, paneId)) return
  // The workspace's own window chooses the pane itself; the main one can only bring that window up.
  if (getPopoutWorkspaceId() === null && poppedOut.includes(workspaceId)) {
    void yelto.popoutWorkspace(workspaceId)
    return
  }
  gotoWorkspace(workspaceId)
  setActivePane(workspaceId, paneId)
}
