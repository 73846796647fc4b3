// The human points at elements, and agents find them again by their number. Picks belong to the pane, not to a tab.

import type { CdpDriver, PickRef, RawPick } from '#main/browser/automation'
import type { PickRecord } from '#shared/browser'
import { activeTab, type BrowserPaneRecord, type TabPlace } from '../records.ts'
import type { Reports } from '../reports.ts'
import type { Tabs } from '../tabs.ts'
import { sanitizePick } from './pick-record.ts'

const MAX_PICKS = 8

export interface PicksDeps {
  reports: Pick<Reports, 'broadcast'>
  tabs: Pick<Tabs, 'on'>
  driverOf(place: TabPlace): CdpDriver
  announcePick(paneId: string, pick: PickRecord): void
}

export function createPicks({ reports, tabs, driverOf, announcePick }: PicksDeps) {
  const activeDriver = (pane: BrowserPaneRecord) => driverOf({ pane, tab: activeTab(pane) })
  const ignore = () => {}
  /** Of all panes: an agent that works in another one must not take its own element of that number for the one meant. */
  let lastPick = 0

  function onPickMode(pane: BrowserPaneRecord, on: boolean) {
    if (pane.picking === on) return
    pane.picking = on
    reports.broadcast(pane)
  }

  function refOf(pane: BrowserPaneRecord, id: string, askingTab: string): PickRef | undefined {
    const picked = pane.picks.find(({ pick }) => pick.id === id)
    if (!picked) return undefined
    const { selector, role, name, url } = picked.pick
    const { backendNodeId, generation } = picked.tabId === askingTab ? picked : { backendNodeId: 0, generation: -1 }
    return { id, selector, role, name, url, backendNodeId, generation }
  }

  function cancelPick(pane: BrowserPaneRecord) {
    pane.pickAttempt++
    for (const { driver } of pane.tabs) if (driver?.pickMode) driver.stopPick().catch(ignore)
    onPickMode(pane, false)
  }

  tabs.on('activated', cancelPick)

  return {
    onPickMode,
    cancelPick,
    refOf,

    onPicked(pane: BrowserPaneRecord, tabId: string, raw: RawPick): void {
      const pick = { id: `p${++lastPick}`, ...sanitizePick(raw), pickedAt: Date.now() }
      const { backendNodeId, generation } = raw
      pane.picks.push({ pick, tabId, backendNodeId, generation })
      pane.picks.splice(0, pane.picks.length - MAX_PICKS)
      pane.picking = false
      reports.broadcast(pane)
      announcePick(pane.paneId, pick)
    },

    async startPick(pane: BrowserPaneRecord): Promise<boolean> {
      // Without a human the mode would swallow the agent's own clicks.
      if (!pane.owner) return false
      const tab = activeTab(pane)
      const driver = activeDriver(pane)
      const attempt = ++pane.pickAttempt
      try {
        await driver.startPick()
      } catch (error) {
        console.error('[browser] не удалось включить режим «указать элемент»:', error)
        onPickMode(pane, false)
        return false
      }
      if (attempt === pane.pickAttempt && tab === activeTab(pane)) return true
      driver.stopPick().catch(ignore)
      return false
    },

    /** In pixels of the page. */
    pickAtPoint(pane: BrowserPaneRecord, x: number, y: number): void {
      activeDriver(pane)
        .pickAt(x, y)
        .catch((error) => console.error('[browser] не удалось указать на элемент:', error))
    },

    /** Without an id, all of them. */
    clearPicks(pane: BrowserPaneRecord, id?: string): void {
      const kept = id ? pane.picks.filter(({ pick }) => pick.id !== id) : []
      if (kept.length === pane.picks.length) return
      pane.picks = kept
      reports.broadcast(pane)
    },

    flashPick(pane: BrowserPaneRecord, id: string): void {
      const ref = refOf(pane, id, activeTab(pane).id)
      if (ref) activeDriver(pane).flashPick(ref).catch(ignore)
    },
  }
}

export type Picks = ReturnType<typeof createPicks>
