// Which tabs agents work in now, and how a pane says so.

import type { BrowserPaneRecord, BrowserTabRecord } from '../records.ts'
import type { Reports } from '../reports.ts'

/** Between two commands of one agent the mark must not flicker. */
const BUSY_LINGER_MS = 1500
/** A model thinks for minutes before it goes on with the page. */
const AWAKE_MS = 180_000

export function createActivity(reports: Pick<Reports, 'broadcast'>) {
  const busyTimers = new WeakMap<BrowserPaneRecord, NodeJS.Timeout>()

  function mark(pane: BrowserPaneRecord, busy: boolean) {
    if (pane.agentBusy === busy) return
    pane.agentBusy = busy
    reports.broadcast(pane)
  }

  function setBusy(pane: BrowserPaneRecord, busy: boolean) {
    clearTimeout(busyTimers.get(pane))
    if (busy) mark(pane, true)
    else busyTimers.set(pane, setTimeout(mark, BUSY_LINGER_MS, pane, false).unref())
  }

  /** The page is painted and runs at full speed, though nobody sees it. */
  function keepAwake(tab: BrowserTabRecord) {
    if (!tab.view) return
    clearTimeout(tab.awakeTimer)
    tab.view.keepAwake(true)
    tab.awakeTimer = setTimeout(letSleep, AWAKE_MS, tab).unref()
  }

  function letSleep(tab: BrowserTabRecord) {
    tab.awakeTimer = undefined
    if (tab.driving) return keepAwake(tab)
    tab.view?.keepAwake(false)
    tab.driver?.rest()
  }

  return {
    keepAwake,
    setBusy,
    /** Every call of a tool lights the mark for a moment, also one that sends nothing to a page. */
    noteActivity(pane: BrowserPaneRecord) {
      // The call will be refused: the human has the pane.
      if (pane.agentBlockedUntil > Date.now()) return
      setBusy(pane, true)
      setBusy(pane, false)
    },
    endBusy(pane: BrowserPaneRecord) {
      clearTimeout(busyTimers.get(pane))
      mark(pane, false)
    },
  }
}

export type Activity = ReturnType<typeof createActivity>
