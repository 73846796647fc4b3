export { type Activity, type AgentStatus, type Around, connectViews } from './around.ts'
export {
  type AttentionTarget,
  gotoAttention,
  initAttention,
  useAttention,
  useChatAttention,
} from './attention/list.ts'
export { ModeSwitch } from './attention/mode-switch.tsx'
export { NotifyBell } from './attention/notify-bell.tsx'
export { BUILTIN_BACKGROUNDS } from './backgrounds/builtin.ts'
export { BACKGROUND_NONE, type BackgroundChoice, backgroundName, resolveBackground } from './backgrounds/choice.ts'
export { BackgroundPicker, type BackgroundPickerProps } from './backgrounds/picker.tsx'
export { useBackgroundStyle } from './backgrounds/style.ts'
export {
  endPaneDrag,
  hasCanvasPaneDrag,
  type PaneRef,
  readCanvasPaneDrag,
  writePaneDrag,
  writePanesDrag,
} from './drag/payload.ts'
export {
  draggedPanes,
  type InsertionMark,
  type PaneSelection,
  selectSidebarPanes,
  useWorkspaceReorder,
} from './drag/sidebar.ts'
export { requestTransfer, TransferHost } from './drag/transfer.tsx'
export { MainCanvasView } from './main-canvas/main-canvas-view.tsx'
export {
  addPaneBody,
  kindOf,
  OPENCODE_KIND,
  offeredKinds,
  PANE_KINDS,
  type PaneBodyProps,
  type PaneKind,
} from './pane-kinds.ts'
export { closePane } from './panes/actions.ts'
export { dragUnlessOwnPress } from './panes/own-press.ts'
export { baseName, relativeFolder } from './panes/place.ts'
export { insertPrompt } from './workspace/insert-prompt.ts'
export { WorkspaceDeck } from './workspace/workspace-deck.tsx'
export { WorkspaceView } from './workspace/workspace-view.tsx'
