export { onPaneData, onPaneExit, onUnmountedPaneExit, unwatchPane, watchPane } from './pane/fan-out.ts'
export { wrapPaste } from './pane/paste.ts'
export {
  type InputDrop,
  inputDrops,
  respawnPane,
  selectFocusedTerminalInput,
  wakeSleepingPane,
} from './pane/registries.ts'
export { isPaneRuntimeStale, type PaneRuntime, usePaneRuntime, usePaneRuntimeStore } from './pane/runtime-store.ts'
export { connectTerminalPage, type TerminalPageServices } from './pane/services.ts'
export { TerminalPane, type TerminalPaneProps } from './pane/terminal-pane.tsx'
export type { BubbleEvent, BubbleRule } from './pool/bubble.ts'
export { TerminalPool } from './pool/terminal-pool.tsx'
export { TerminalSlot, type TerminalSlotProps } from './pool/terminal-slot.tsx'
export { useWorkspaceVisible, WorkspaceVisibility } from './pool/visibility.ts'
