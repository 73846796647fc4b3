// Every key of a web page passes here first, and belongs to the application, to the pane or to the page.

import type { DesktopWindow, KeyPress, WebView } from '#desktop'
import { forwardsToApp } from '#shared/window/keys'
import type { Picks } from './agents/picks.ts'
import type { Commands } from './commands.ts'
import { focusPage } from './placing.ts'
import type { BrowserPaneRecord, TabPlace } from './records.ts'
import { comboFromInput, isAltGrPrint, releasesHotkey, type Shortcut, shortcutFor } from './shortcuts.ts'
import type { Tabs } from './tabs.ts'

/** After a blur, the window needs a moment to know whether it still has the focus. */
const BLUR_MS = 50

/** What a window's page wants to hear also while a web page has the keyboard. */
export interface AppHotkeys {
  combos: ReadonlySet<string>
  ptt: string
}

export interface KeysDeps {
  tabs: Pick<Tabs, 'openTab' | 'leaveTab' | 'activateTab' | 'cycleTab'>
  commands: Pick<Commands, 'reload' | 'go' | 'zoom' | 'toggleDevTools' | 'print'>
  picks: Pick<Picks, 'startPick' | 'cancelPick'>
  hotkeysOf(window: DesktopWindow): AppHotkeys | undefined
}

export function createKeys({ tabs, commands, picks, hotkeysOf }: KeysDeps) {
  let held: { pane: BrowserPaneRecord; combo: string } | undefined

  function release({ pane, combo }: NonNullable<typeof held>) {
    if (combo === held?.combo) held = undefined
    pane.owner?.page.send('browser:appHotkey', { combo, type: 'up' })
  }

  function takeRelease(pane: BrowserPaneRecord, key: KeyPress) {
    // Push-to-talk may have been pressed before the keyboard came to this page.
    const ptt = pane.owner && hotkeysOf(pane.owner)?.ptt
    for (const combo of new Set([held?.combo, ptt])) if (combo && releasesHotkey(key, combo)) release({ pane, combo })
  }

  function focusField(pane: BrowserPaneRecord, event: 'browser:focusUrl' | 'browser:focusFind') {
    pane.attached?.surface.blur()
    pane.owner?.page.send(event, { paneId: pane.paneId })
  }

  /** The keyboard goes on to the tab that is shown afterwards. */
  const switching = (act: (place: TabPlace) => void) => (place: TabPlace) => {
    act(place)
    focusPage(place.pane)
  }

  const ACTIONS: Record<Exclude<Shortcut, 'stop'>, (place: TabPlace) => void> = {
    back: ({ pane }) => commands.go(pane, 'goBack'),
    forward: ({ pane }) => commands.go(pane, 'goForward'),
    reload: ({ pane }) => commands.reload(pane, false),
    'reload-hard': ({ pane }) => commands.reload(pane, true),
    'focus-url': ({ pane }) => focusField(pane, 'browser:focusUrl'),
    find: ({ pane }) => focusField(pane, 'browser:focusFind'),
    'new-tab': ({ pane }) => tabs.openTab(pane) && focusField(pane, 'browser:focusUrl'),
    'reopen-tab': switching(({ pane }) => {
      const last = pane.closed.at(-1)
      // Without room for it, it waits for the next try.
      if (last && tabs.openTab(pane, last.url)) pane.closed.pop()
    }),
    'close-tab': ({ pane, tab }) => pane.tabs.length > 1 && tabs.leaveTab(pane, tab.id).then(() => focusPage(pane)),
    'next-tab': switching(({ pane }) => tabs.cycleTab(pane, 1)),
    'prev-tab': switching(({ pane }) => tabs.cycleTab(pane, -1)),
    'tab-last': switching(({ pane }) => tabs.activateTab(pane, pane.tabs.at(-1)?.id)),
    'zoom-in': ({ pane }) => commands.zoom(pane, 'in'),
    'zoom-out': ({ pane }) => commands.zoom(pane, 'out'),
    'zoom-reset': ({ pane }) => commands.zoom(pane, 'reset'),
    devtools: ({ pane }) => commands.toggleDevTools(pane),
    print: commands.print,
    pick: ({ pane }) => togglePick(pane),
  }

  function togglePick(pane: BrowserPaneRecord) {
    if (pane.picking) picks.cancelPick(pane)
    else void picks.startPick(pane)
  }

  function takeHotkey(pane: BrowserPaneRecord, key: KeyPress): boolean {
    const hotkeys = pane.owner && hotkeysOf(pane.owner)
    const combo = comboFromInput(key)
    if (!hotkeys || isAltGrPrint(key) || !forwardsToApp(combo, hotkeys.combos, hotkeys.ptt)) return false
    if (key.repeat) return true
    held = { pane, combo }
    // The release of push-to-talk must still be seen here.
    if (combo !== hotkeys.ptt) pane.attached?.surface.blur()
    pane.owner?.page.send('browser:appHotkey', { combo, type: 'down' })
    return true
  }

  /** Answers whether the press is kept from the page. */
  function takePress(place: TabPlace, key: KeyPress): boolean {
    const { pane, tab } = place
    const { paneId, owner } = pane
    if (key.key === 'F11') {
      if (!key.repeat) owner?.page.send('browser:fullscreenToggle', { paneId })
      return true
    }
    if (key.key === 'Escape') owner?.page.send('browser:escape', { paneId })
    if (takeHotkey(pane, key)) return true
    const shortcut = shortcutFor(key)
    if (shortcut === 'stop' && pane.picking) {
      picks.cancelPick(pane)
      return true
    }
    if (shortcut === 'stop' && tab.loading) tab.view?.stop()
    if (shortcut === undefined || shortcut === 'stop') return false
    if (typeof shortcut === 'number') switching(() => tabs.activateTab(pane, pane.tabs[shortcut]?.id))(place)
    else ACTIONS[shortcut](place)
    return true
  }

  return function wireKeys(place: TabPlace, { surface }: WebView): void {
    surface.on('key', (key, withhold) => {
      if (key.type === 'down' && takePress(place, key)) withhold()
      if (key.type === 'up') takeRelease(place.pane, key)
    })
    surface.on('blur', () => {
      const then = held
      if (then?.pane !== place.pane) return
      // The user went to another program, and the release will reach nobody.
      setTimeout(() => held === then && !then.pane.owner?.isFocused() && release(then), BLUR_MS).unref()
    })
  }
}
