export { mergeSessionLists } from './list/rows.ts'
export type { PaneLink, PaneLinks } from './panes/pane-links.ts'
export { type Conversations, createConversations } from './subsystem.ts'
export type { HandoffRequest } from './types.ts'
