import { create } from 'zustand'
import { getPopoutWorkspaceId } from '#pages/kit/system'
import type { Pane, Workspace } from '#shared/window/state'
import { arrangeActions } from './arrange.ts'
import { gotoActions } from './goto.ts'
import { mainCanvasActions } from './main-canvas.ts'
import { paneOptionActions } from './pane-options.ts'
import { paneActions } from './panes.ts'
import { savingActions } from './saving.ts'
import { screenActions } from './screens.ts'
import { initialState, type StoreState, type WorkspaceStore, workspaceById } from './state.ts'
import { workspaceActions } from './workspaces.ts'

export const createWorkspaceStore = () =>
  create<WorkspaceStore>()((set, get) => ({
    ...initialState,
    ...savingActions(set, get),
    ...screenActions(set, get),
    ...workspaceActions(set, get),
    ...paneActions(set, get),
    ...paneOptionActions(set, get),
    ...arrangeActions(set, get),
    ...gotoActions(get),
    ...mainCanvasActions(set, get),
  }))

/** The window's model of the user's work. Only its members change workspaces and panes. */
export const useStore = createWorkspaceStore()

export const { gotoPane, gotoWorkspace } = useStore.getState()

const shownIn = ({ activeWorkspaceId }: Pick<StoreState, 'activeWorkspaceId'>): string | undefined =>
  getPopoutWorkspaceId() ?? activeWorkspaceId

/** The workspace that this window works on: its only one, or the one that was chosen last in the main window. */
export const shownWorkspaceId = (): string | undefined => shownIn(useStore.getState())
export const useShownWorkspaceId = (): string | undefined => useStore(shownIn)
export const useShownWorkspace = (): Workspace | undefined =>
  useStore((state) => state.workspaces.find(({ id }) => id === shownIn(state)))

/** Whether this window draws the workspace's panes: the main one leaves them to a window of the workspace's own. */
export function drawsWorkspace(id: string): boolean {
  const own = getPopoutWorkspaceId()
  return own === null ? !useStore.getState().poppedOut.includes(id) : own === id
}

/** The user has changed a workspace, and sees what he did: a window of its own comes forward for that. */
export function followChange(workspaceId: string): void {
  if (!drawsWorkspace(workspaceId)) gotoWorkspace(workspaceId)
}

/** One workspace: its view re-renders only when this object changed. */
export const useWorkspace = (id: string): Workspace | undefined => useStore((state) => workspaceById(state, id))

/** One pane: a change of its neighbours doesn't reach the view. */
export const usePane = (workspaceId: string, paneId: string): Pane | undefined =>
  useStore((state) => workspaceById(state, workspaceId)?.panes.find((pane) => pane.id === paneId))
