export { mergeSessionLists } from './list/rows.ts'
export type { PaneLinks } from './panes/pane-links.ts'
export { type Conversations, createConversations } from './subsystem.ts'
