export { setPanesInteracting, usePaneInteracting } from './gestures.ts'
export { addBrowserBeside, type LinkPlace, openUrlInPane } from './open-in-pane.ts'
export { activeTabOf, browserStateOf, dropBrowserState, initBrowserStates, useBrowserState } from './states.ts'
