export { isPaneRuntimeStale, type PaneRuntime, usePaneRuntime, usePaneRuntimeStore } from './store.ts'
export { isFinishSuppressed, suppressFinishSound } from './suppressed.ts'
export { touchPane, useTouchedPane } from './touched.ts'
