export { CommandPaletteHost } from './command-palette.tsx'
export { currentTerminalPane, terminalPaneAlive } from './current.ts'
export { HotkeyHost } from './hotkey-host.tsx'
export { offeredHotkeys } from './hotkey-map.ts'
export {
  type ActionNeighbours,
  type Conversations,
  connectActions,
  type Handoff,
  type PushToTalk,
  viewsOf,
} from './neighbours.ts'
export { offeredQuickActions, quickActionOffered, quickWorkspaceAction } from './quick-actions.ts'
export { actionOffered } from './runners.ts'
