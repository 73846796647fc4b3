export { isPaneRuntimeStale, type PaneRuntime, usePaneRuntime, usePaneRuntimeStore } from './store.ts'
export { touchPane, useTouchedPane } from './touched.ts'
