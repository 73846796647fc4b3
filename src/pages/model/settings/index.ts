export { SettingNumber, SettingPicker, SettingText, SettingToggle } from './controls.tsx'
export * from './options.ts'
export { useOwnBackgrounds, useOwnSounds } from './own-files.ts'
export { followSettings, usePaneAlphaKey, useSettingsStore } from './store.ts'
