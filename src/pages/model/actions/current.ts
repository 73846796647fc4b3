import { homePane } from '#pages/kit/keyboard'
import { isPopoutWindow } from '#pages/kit/system'
import { modalDepth } from '#pages/kit/ui'
import { showCodeScreen, useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { activePaneId, findPane, type PanePlace } from '#pages/model/records'
import { followChange, shownWorkspaceId, useStore } from '#pages/model/workspaces'
import { isTerminalKind, type Pane, type Workspace } from '#shared/window/state'

/** The workspace that this window has shown last. */
export function currentWorkspace(): Workspace | undefined {
  const shown = shownWorkspaceId()
  return useStore.getState().workspaces.find(({ id, archived }) => id === shown && !archived)
}

/** The pane in which the user works on the main canvas. */
function placeOnCanvas(): PanePlace | undefined {
  const { screen, workspaces } = useStore.getState()
  return screen === 'canvas' ? findPane(workspaces, homePane() ?? '') : undefined
}

/** The workspace in which the user works: his commands are about that one. */
export const workspaceInUse = (): Workspace | undefined => placeOnCanvas()?.workspace ?? currentWorkspace()

function workspaceOnScreen(): boolean {
  // "Close" is meant for the dialog then, not for the pane behind it.
  if (modalDepth() > 0) return false
  if (isPopoutWindow()) return true
  const { open, peek } = useSettingsOpen.getState()
  return useStore.getState().screen === 'workspace' && useChromeStore.getState().mode === 'code' && (!open || peek)
}

/** The current workspace, only while it is on screen: nobody closes a pane or dictates into one that isn't shown. */
const visibleWorkspace = (): Workspace | undefined => (workspaceOnScreen() ? currentWorkspace() : undefined)

function revealWorkspace({ id }: Workspace): void {
  if (isPopoutWindow()) return
  showCodeScreen()
  const { screen, activeWorkspaceId, setActiveWorkspace } = useStore.getState()
  if (screen !== 'workspace' || activeWorkspaceId !== id) setActiveWorkspace(id)
}

/** Brings the workspace in use into view and works on it. */
export const inCurrent = (act: (workspace: Workspace) => void) => () => {
  const { workspace = currentWorkspace(), pane } = placeOnCanvas() ?? {}
  if (!workspace) return
  // He goes on there with the pane in which he has worked on the canvas.
  if (pane) useStore.getState().setActivePane(workspace.id, pane.id)
  revealWorkspace(workspace)
  act(workspace)
}

/** Works on the workspace that the user sees, and on its active pane. */
export const onVisible = (act: (workspace: Workspace, paneId: string | undefined) => void) => () => {
  const workspace = visibleWorkspace()
  if (!workspace) return
  act(workspace, activePaneId(workspace))
  followChange(workspace.id)
}

const isTerminal = ({ agent }: Pane) => isTerminalKind(agent)

/** Where dictated text goes: the active pane that the user sees, or else the last terminal beside it. */
export function currentTerminalPane(): Pick<Pane, 'id' | 'title'> | undefined {
  const onCanvas = modalDepth() === 0 ? placeOnCanvas()?.pane : undefined
  if (onCanvas && isTerminal(onCanvas)) return onCanvas
  const workspace = visibleWorkspace()
  const terminals = workspace?.panes.filter(isTerminal) ?? []
  const active = workspace && activePaneId(workspace)
  return terminals.find(({ id }) => id === active) ?? terminals.at(-1)
}

export const terminalPaneAlive = (paneId: string): boolean =>
  useStore.getState().workspaces.some(({ panes }) => panes.some((pane) => pane.id === paneId && isTerminal(pane)))
