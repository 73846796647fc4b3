import { getPopoutWorkspaceId, isPopoutWindow } from '#pages/kit/system'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { activePaneId, findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { showCodeScreen } from '#pages/workspaces/chrome'
import { isTerminalKind, type Pane, type Workspace } from '#shared/state'

/** The workspace that this window works on. */
export function currentWorkspace(): Workspace | undefined {
  const { workspaces, activeWorkspaceId } = useStore.getState()
  const current = getPopoutWorkspaceId() ?? activeWorkspaceId
  return workspaces.find(({ id, archived }) => id === current && !archived)
}

function workspaceOnScreen(): boolean {
  if (isPopoutWindow()) return true
  const { open, peek } = useSettingsOpen.getState()
  return useStore.getState().screen === 'workspace' && useChromeStore.getState().mode === 'code' && (!open || peek)
}

/** The same, while the user sees it: nobody closes a pane or dictates into one that isn't shown. */
export const visibleWorkspace = (): Workspace | undefined => (workspaceOnScreen() ? currentWorkspace() : undefined)

export function revealWorkspace({ id }: Workspace): void {
  if (isPopoutWindow()) return
  showCodeScreen()
  const { screen, activeWorkspaceId, setActiveWorkspace } = useStore.getState()
  if (screen !== 'workspace' || activeWorkspaceId !== id) setActiveWorkspace(id)
}

/** Brings the window's workspace into view and works on it. */
export const inCurrent = (act: (workspace: Workspace) => void) => () => {
  const workspace = currentWorkspace()
  if (!workspace) return
  revealWorkspace(workspace)
  act(workspace)
}

const isTerminalPane = ({ agent }: Pane): boolean => isTerminalKind(agent)

/** Where dictated text goes. */
export function currentTerminalPane(): { id: string; title: string } | undefined {
  const workspace = visibleWorkspace()
  if (!workspace) return
  const terminals = workspace.panes.filter(isTerminalPane)
  const pane = terminals.find(({ id }) => id === activePaneId(workspace)) ?? terminals.at(-1)
  return pane && { id: pane.id, title: pane.title }
}

export function terminalPaneAlive(paneId: string): boolean {
  const place = findPane(useStore.getState().workspaces, paneId)
  return place !== undefined && isTerminalPane(place.pane)
}
