export { isPaneRuntimeStale, type PaneRuntime, shareOptions, usePaneRuntime, usePaneRuntimeStore } from './store.ts'
export { touchPane, useTouchedPane } from './touched.ts'
