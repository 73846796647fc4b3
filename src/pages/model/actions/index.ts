export { currentTerminalPane, currentWorkspace, inCurrent, onVisible, terminalPaneAlive } from './current.ts'
export { type Bindings, bindingsOf, browserForwardCombos, offeredHotkeys } from './hotkey-map.ts'
export { bumpQuickAction, type QuickAction } from './quick-bar.ts'
export { actionOffered, runAction, runHotkeyAction } from './run.ts'
export { useHotkey } from './use-hotkey.ts'
export {
  offeredQuickActions,
  quickActionOffered,
  quickWorkspaceAction,
  runWorkspaceAction,
  shownQuickActions,
} from './workspace-actions.ts'
