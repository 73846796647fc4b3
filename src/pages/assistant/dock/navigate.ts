import { isTyping } from '#pages/kit/keyboard'
import { isPopoutWindow } from '#pages/kit/system'
import { showCodeScreen } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'

const FOCUS_BACK_MS = 60

export interface Target {
  paneId?: string
  workspaceId?: string
}

/** Brings a pane or workspace into this window; false when it cannot. */
export function navigateToTarget({ paneId, workspaceId }: Target, showCode = true): boolean {
  const { workspaces, poppedOut, activeWorkspaceId, screen, setActiveWorkspace, setActivePane } = useStore.getState()
  const ofPane = paneId && workspaces.find(({ panes }) => panes.some(({ id }) => id === paneId))
  const workspace = ofPane || workspaces.find(({ id }) => id === workspaceId)
  if (!workspace || workspace.archived || poppedOut.includes(workspace.id)) return false
  if (workspace.id !== activeWorkspaceId || screen !== 'workspace') setActiveWorkspace(workspace.id)
  if (ofPane && workspace.activePaneId !== paneId) setActivePane(workspace.id, paneId!)
  if (showCode) showCodeScreen()
  return true
}

/** For the steps of a run: the mode stays, and so does the keyboard in the dock. Whoever types is left where he is. */
export function followNavigate(target: Target): void {
  if (isPopoutWindow() || isTyping() || !useSettingsStore.getState().settings.yeltAllowScreen) return
  const focused = document.activeElement
  const typing = focused instanceof HTMLElement && focused.closest('.yelt-dock') !== null
  if (!navigateToTarget(target, false) || !typing) return
  setTimeout(() => focused.isConnected && focused.focus({ preventScroll: true }), FOCUS_BACK_MS)
}
