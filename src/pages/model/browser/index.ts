export { setPanesInteracting, usePaneInteracting } from './gestures.ts'
export { addBrowserBeside, openUrlInPane } from './open-in-pane.ts'
export { openLink } from './open-link.ts'
export { activeTabOf, browserStateOf, dropBrowserState, initBrowserStates, useBrowserState } from './states.ts'
