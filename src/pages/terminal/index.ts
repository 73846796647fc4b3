export { PaneCopyBadge } from './actions/copy-badge.tsx'
export { kindLabel, tunnelLabel, useNetStore } from './actions/network.ts'
export { paneActions } from './actions/pane-actions.tsx'
export { SoundPicker, type SoundPickerProps } from './actions/sound-picker.tsx'
export { openImageLightbox } from './images/lightbox.tsx'
export { openUrlInPane } from './links/open-link.ts'
export { connectTerminalNeighbours, type TerminalNeighbours } from './neighbours.ts'
export { focusActiveTerminal, isTypingElsewhere, YIELDS_KEYBOARD } from './pane/cursor.ts'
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
export { initUiScale } from './renderer/ui-scale.ts'
