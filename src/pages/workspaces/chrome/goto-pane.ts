import { getPopoutWorkspaceId, isPopoutWindow } from '#pages/kit/system'
import { closeSettingsAndFlush, setUiMode, useSettingsOpen } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'

/** Leaves the other modes and the settings screen, so that a workspace can be seen. */
export function showCodeScreen(): void {
  if (isPopoutWindow()) return
  setUiMode('code')
  const { open, peek } = useSettingsOpen.getState()
  if (open && !peek) void closeSettingsAndFlush()
}

/** Brings a pane into view, wherever its workspace is. */
export function gotoPane(workspaceId: string, paneId: string): void {
  const { workspaces, poppedOut, setWorkspaceArchived, setActiveWorkspace, setActivePane } = useStore.getState()
  const workspace = workspaces.find(({ id }) => id === workspaceId)
  if (!workspace) return
  // The workspace's own window chooses the pane itself; any other can only bring that window up.
  if (poppedOut.includes(workspaceId) && getPopoutWorkspaceId() !== workspaceId) {
    void globalThis.yelto?.popoutWorkspace?.(workspaceId)
    return
  }
  showCodeScreen()
  if (workspace.archived) setWorkspaceArchived(workspaceId, false)
  setActiveWorkspace(workspaceId)
  setActivePane(workspaceId, paneId)
}
