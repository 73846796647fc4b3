export * from './options.ts'
export { RENDERER_DEFAULTS, usePaneAlphaKey, useSettingsStore } from './store.ts'
