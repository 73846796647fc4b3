export {
  currentTerminalPane,
  currentWorkspace,
  inCurrent,
  onVisible,
  terminalPaneAlive,
  workspaceInUse,
} from './current.ts'
export { browserForwardCombos } from './hotkey-map.ts'
export {
  AGENT_ACTIONS,
  bumpQuickAction,
  QUICK_ACTIONS,
  type QuickAction,
  quickWorkspaceAction,
  resolveQuickBar,
} from './quick-bar.ts'
export { runAction, runHotkeyAction } from './run.ts'
export { useHotkey } from './use-hotkey.ts'
