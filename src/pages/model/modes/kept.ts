// What a window remembers by itself. Without local storage it starts as new each time.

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
  | 'chatChanges'
  | 'taskBoardHeight'
  | 'globalAgent.chat'
  | `yelt${'Chats' | 'History' | 'Follow' | 'Bar'}`

export function readKept(key: Key): string | null {
  try {
    return localStorage.getItem(`yelto.${key}`)
  } catch {
    return null
  }
}

export function writeKept(key: Key, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(`yelto.${key}`)
    else localStorage.setItem(`yelto.${key}`, value)
  } catch {
    // Without local storage the value is just not kept.
  }
}
