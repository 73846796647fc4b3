import { readStored, readStoredJson, writeStored } from '#pages/kit/system'

/** What the windows remember by themselves. */
type Key =
  | `worktree.${'count' | 'agent' | 'prefix'}`
  | 'uiMode'
  | 'sidebarHidden'
  | 'drawer'
  | 'drawerWidth'
  | 'sessions.prefs'
  | `noteDraft:${string}`
  | `phone.pane.${string}`
  | 'activeThread'
  | 'activeAgent'
  | `agentChat.${string}`
  | 'chatUnsent'
  | 'chatChanges'
  | 'taskBoardHeight'
  | 'media.player'
  | 'wsExpanded'
  | 'emojiRecent'
  | 'lastDarkTheme'
  | 'globalAgent.chat'
  | `yelt${'Chats' | 'History' | 'Follow' | 'Bar'}`

export const readKept = (key: Key): string | null => readStored(`yelto.${key}`)

export const readKeptJson = (key: Key): unknown => readStoredJson(`yelto.${key}`)

/** Answers whether the value could be stored. */
export const writeKept = (key: Key, value: string | null): boolean => writeStored(`yelto.${key}`, value)
