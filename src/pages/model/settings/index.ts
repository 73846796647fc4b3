export * from './options.ts'
export { useOwnBackgrounds, useOwnSounds } from './own-files.ts'
export { followSettings, usePaneAlphaKey, useSettingsStore } from './store.ts'
