export * from './options.ts'
export { defaultShotHotkey, inFileManagerLabel, isMacPlatform, modLabel, platformId, revealLabel } from './platform.ts'
export { RENDERER_DEFAULTS, usePaneAlphaKey, useSettingsStore } from './store.ts'
