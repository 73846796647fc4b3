export { lastAgentPane, noteAgentPane, shareLastAgentPanes } from './arrange.ts'
export { useProjectFolders, workspaceWithin } from './folders.ts'
export { whenPanesGo } from './gone-panes.ts'
export { mainCanvasSize } from './main-canvas.ts'
export { nameByFolder } from './naming.ts'
export type { LaunchSpec } from './pane-records.ts'
export { paneActions } from './panes.ts'
export { UNNAMED } from './screens.ts'
export type { Screen, StoreState, WorkspaceStore } from './state.ts'
export {
  drawsWorkspace,
  followChange,
  gotoPane,
  gotoWorkspace,
  shownWorkspaceId,
  usePane,
  useShownWorkspace,
  useShownWorkspaceId,
  useStore,
  useWorkspace,
} from './store.ts'
export { type StatusNote, statusMarksUse } from './use-marks.ts'
export type { PaneSpec } from './workspaces.ts'
