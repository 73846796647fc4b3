import { create } from 'zustand'
import type { Pane, Workspace } from '#shared/window/state'
import { arrangeActions } from './arrange.ts'
import { mainCanvasActions } from './main-canvas.ts'
import { paneOptionActions } from './pane-options.ts'
import { paneActions } from './panes.ts'
import { savingActions } from './saving.ts'
import { screenActions } from './screens.ts'
import { initialState, type WorkspaceStore, workspaceById } from './state.ts'
import { workspaceActions } from './workspaces.ts'

/** The window's model of the user's work. Only its members change workspaces and panes. */
export const useStore = create<WorkspaceStore>()((set, get) => ({
  ...initialState,
  ...savingActions(set, get),
  ...screenActions(set, get),
  ...workspaceActions(set, get),
  ...paneActions(set, get),
  ...paneOptionActions(set, get),
  ...arrangeActions(set, get),
  ...mainCanvasActions(set, get),
}))

/** One workspace: its view re-renders only when this object changed. */
export const useWorkspace = (id: string): Workspace | undefined => useStore((state) => workspaceById(state, id))

/** One pane: a change of its neighbours doesn't reach the view. */
export const usePane = (workspaceId: string, paneId: string): Pane | undefined =>
  useStore((state) => workspaceById(state, workspaceId)?.panes.find((pane) => pane.id === paneId))
