export { isBlankTab, openUrlInPane } from './open-in-pane.ts'
export { browserItem } from './pane-menu.ts'
