export {
  type ChromeState,
  type DrawerTab,
  openDrawer,
  type ReturnInfo,
  setUiMode,
  showCodeScreen,
  syncModeFromSettings,
  useChromeStore,
  type WorkspaceModal,
} from './chrome.ts'
export { DEFAULT_MODE, isUiMode, MODES, modeIndex, resolveMainView, stepMode, type UiMode } from './modes.ts'
export {
  closeSettings,
  closeSettingsAndFlush,
  fitsBeside,
  openSettings,
  type SettingsSectionId,
  toggleSettings,
  useSettingsOpen,
} from './settings-screen.ts'
