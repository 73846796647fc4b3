// What pages keep by themselves, each value under the one it belongs to. Where there is no storage, every start is like
// the first.

import { parsedOrNothing } from '#shared/base'
import { isPopoutWindow } from './window-kind.ts'

/** Of one window as long as it is there: its page goes on with them after a crash, or when it is loaded anew. */
type PageKey = 'yelto.screen' | 'yelto.yeltResumed' | `yelto.common:${string}`

/**
 * Of one window, over restarts. The window of a single workspace begins with the main one's, and keeps what the user
 * changes in it until it closes.
 */
type WindowKey =
  | `yelto.${'uiMode' | 'sidebarHidden' | 'wsExpanded' | 'drawer' | 'drawerWidth' | 'taskBoardHeight' | 'chatChanges'}`
  | `yelto.${'activeThread' | 'activeAgent' | `agentChat.${string}` | 'globalAgent.chat' | 'yeltChat' | 'sessions.prefs'}`
  | 'yelto_community_dock_v2'
  | 'agent-queue:map'

/** Of all windows: whoever holds one in memory follows what the others write. */
type ApplicationKey =
  | `yelto.${`yelt${'Chats' | 'History' | 'Follow' | 'Bar'}` | `noteDraft:${string}`}`
  | `yelto.${'media.player' | 'emojiRecent' | 'lastTheme' | 'lastDarkTheme' | `phone.pane.${string}`}`
  | `yelto.${`worktree.${'count' | 'agent' | 'prefix'}` | 'communityWriter'}`
  | `yelto_games_${'history_v1' | 'rating_v1' | 'sound'}`
  | `agent-queue:${'skip' | 'morning-hidden'}`

interface Kept<Key extends string> {
  read(key: Key): string | null
  /** Nothing for what is not there, or is damaged. */
  readJson(key: Key): unknown
  /** `null` removes it. Whether it is stored now: the room may be used up. */
  write(key: Key, value: string | null): boolean
}

function attempt<T>(use: () => T, otherwise: T): T {
  try {
    return use()
  } catch {
    return otherwise
  }
}

function keptIn<Key extends string>(storage: () => Storage, before?: Kept<Key>): Kept<Key> {
  const read = (key: Key) => attempt(() => storage().getItem(key), null) ?? before?.read(key) ?? null
  return {
    read,
    readJson: (key) => parsedOrNothing(read(key) ?? ''),
    write: (key, value) =>
      attempt(() => {
        if (value !== null) storage().setItem(key, value)
        // What was there before must not come back.
        else if (before) storage().setItem(key, '')
        else storage().removeItem(key)
        return true
      }, false),
  }
}

const inBrowser = <Key extends string>() => keptIn<Key>(() => localStorage)
const inWindow = () => sessionStorage

export const ofPage = keptIn<PageKey>(inWindow)

const ofMainWindow = inBrowser<WindowKey>()
export const ofWindow: Kept<WindowKey> =
  typeof location === 'object' && isPopoutWindow() ? keptIn(inWindow, ofMainWindow) : ofMainWindow

export const ofApplication = {
  ...inBrowser<ApplicationKey>(),
  /** Tells of what other windows write. */
  follow(keys: readonly ApplicationKey[], changed: () => void): void {
    addEventListener('storage', ({ key }) => {
      // A storage that was emptied whole has no key.
      if (key === null || (keys as readonly string[]).includes(key)) changed()
    })
  },
}
