import { isSettled, settle } from '#pages/kit/keyboard'
import { isPopoutWindow } from '#pages/kit/system'
import { useSettingsStore } from '#pages/model/settings'
import { drawsWorkspace, gotoPane, gotoWorkspace, shownWorkspaceId, useStore } from '#pages/model/workspaces'

const FOCUS_BACK_MS = 60

export interface Target {
  paneId?: string
  workspaceId?: string
}

/** Where a step was done, unless that is gone. */
function placeOf({ paneId, workspaceId }: Target) {
  const { workspaces } = useStore.getState()
  const ofPane = paneId && workspaces.find(({ panes }) => panes.some(({ id }) => id === paneId))
  const workspace = ofPane || workspaces.find(({ id }) => id === workspaceId)
  return workspace ? { workspace, paneId: ofPane ? paneId : undefined } : undefined
}

/** For the user: brings a pane or workspace into view, and takes it out of the archive for that. */
export function navigateToTarget(target: Target): void {
  settle()
  const place = placeOf(target)
  if (place?.paneId) gotoPane(place.workspace.id, place.paneId)
  else if (place) gotoWorkspace(place.workspace.id)
}

/**
 * For the steps of a run: the mode stays, and so does the keyboard in the dock. Whoever types or has gone on to work
 * elsewhere is left where he is, and no other window comes up.
 */
export function followNavigate(target: Target): void {
  if (isPopoutWindow() || isSettled() || !useSettingsStore.getState().settings.yeltAllowScreen) return
  const place = placeOf(target)
  if (!place || place.workspace.archived || !drawsWorkspace(place.workspace.id)) return
  const focused = document.activeElement
  const typing = focused instanceof HTMLElement && focused.closest('.yelt-dock') !== null
  const { setActiveWorkspace, setActivePane, screen } = useStore.getState()
  const { id } = place.workspace
  if (place.paneId) setActivePane(id, place.paneId)
  if (screen !== 'workspace' || id !== shownWorkspaceId()) setActiveWorkspace(id)
  if (typing) setTimeout(() => focused.isConnected && focused.focus({ preventScroll: true }), FOCUS_BACK_MS)
}
