import { resolveNavigation } from '#shared/browser'
import type { BrowserTab } from '#shared/window/state'
import { markOwner, restoreOwner } from './agents/owners.ts'
import type { AgentOwner } from './agents/types.ts'
import type { BrowserTabManager } from './manager.ts'
import { activeTab, type BrowserPaneRecord, type BrowserTabRecord, makeTab } from './records.ts'
import { oldestTab, placesOf } from './suspension.ts'
import type { MakeView } from './views.ts'

const MAX_TABS_PER_PANE = 16
/** Of tabs with a live page, in the whole application. */
const MAX_TABS_TOTAL = 28
const MAX_CLOSED_TABS = 10

const isPage = ({ url }: BrowserTab) => url.trim() !== ''

/** The tab strip of a pane. */
export function createTabs(manager: BrowserTabManager) {
  const { deps, reports, views, panes } = manager

  const resolved = (typed: string) => resolveNavigation(typed, deps.searchTemplate())
  const tabFor = (url = '', title = '') => makeTab(resolved(url) || resolved(deps.homepage()) || 'about:blank', title)

  function restored(saved: BrowserTab, placed: readonly BrowserTabRecord[]) {
    const tab = tabFor(saved.url, saved.title)
    restoreOwner(tab, saved, placed, deps.agentPaneAlive)
    return tab
  }

  function changed(pane: BrowserPaneRecord) {
    reports.broadcast(pane)
    reports.schedulePersist(pane)
  }

  function setActive(pane: BrowserPaneRecord, tab: BrowserTabRecord) {
    manager.agents.picks.cancelPick(pane)
    const left = pane.tabs.find(({ id }) => id === pane.activeTabId)
    if (left) left.lastActiveAt = Date.now()
    if (left?.htmlFullscreen) {
      left.view?.exitFullscreen()
      pane.owner?.page.send('browser:fullscreenToggle', { paneId: pane.paneId, on: false })
    }
    Object.assign(pane, { activeTabId: tab.id, notice: undefined })
    tab.lastActiveAt = Date.now()
    tab.seenByHuman ||= pane.owner !== undefined
    manager.mountActive(pane)
    manager.events.emit('activated', { pane, tab })
    changed(pane)
  }

  /** The reason why there is no room for another tab. */
  function makeRoom(pane: BrowserPaneRecord): string | undefined {
    if (pane.tabs.length >= MAX_TABS_PER_PANE)
      return `Больше ${MAX_TABS_PER_PANE} вкладок на панель не открываем — закройте лишние.`
    if (placesOf(panes.values()).filter(({ tab }) => tab.view).length < MAX_TABS_TOTAL) return undefined
    const oldest = oldestTab(panes.values())
    if (!oldest) return `Достигнут предел в ${MAX_TABS_TOTAL} живых вкладок на приложение.`
    manager.suspendTab(oldest)
  }

  function activateTab(pane: BrowserPaneRecord, tabId: string | undefined) {
    const tab = pane.tabs.find(({ id }) => id === tabId)
    if (tab && tab.id !== pane.activeTabId) setActive(pane, tab)
  }

  return {
    activateTab,

    /** Without pages: only a tab that is shown gets one. */
    restoreTabs(pane: BrowserPaneRecord, saved: readonly BrowserTab[], activeIndex: number): void {
      const entries = saved.filter(isPage).slice(0, MAX_TABS_PER_PANE)
      pane.tabs = []
      for (const entry of entries) pane.tabs.push(restored(entry, pane.tabs))
      if (entries.length === 0) pane.tabs.push(tabFor())
      pane.activeTabId = pane.tabs[Math.min(activeIndex, pane.tabs.length - 1)]!.id
    },

    /** For a pane that an agent raised before any window had shown it. Nothing is shown yet. */
    mergeSavedTabs(pane: BrowserPaneRecord, saved: readonly BrowserTab[], activeIndex: number): void {
      const former = activeTab(pane)
      const isBlank = ({ agent, url }: BrowserTabRecord) => !agent && url === resolved(deps.homepage())
      for (const tab of pane.tabs.filter(isBlank)) views.destroyTab({ pane, tab })
      const kept = pane.tabs.filter((tab) => !isBlank(tab))
      const added: BrowserTabRecord[] = []
      let wanted: BrowserTabRecord | undefined
      for (const [place, entry] of saved.filter(isPage).entries()) {
        const placed = [...kept, ...added]
        let tab = placed.find(({ url }) => url === resolved(entry.url))
        if (!tab && placed.length < MAX_TABS_PER_PANE) {
          tab = restored(entry, placed)
          added.push(tab)
        }
        if (place === activeIndex) wanted = tab
      }
      pane.tabs = [...added, ...kept]
      if (pane.tabs.length === 0) pane.tabs.push(tabFor())
      const active = wanted ?? added[0] ?? (pane.tabs.includes(former) ? former : pane.tabs[0]!)
      pane.activeTabId = active.id
      reports.schedulePersist(pane)
    },

    openTab(
      pane: BrowserPaneRecord,
      url?: string,
      { activate = true, makeView, owner }: { activate?: boolean; makeView?: MakeView; owner?: AgentOwner } = {},
    ): string | undefined {
      const refusal = makeRoom(pane)
      if (refusal) return void reports.showNotice(pane, refusal)
      const tab = tabFor(url)
      if (owner) markOwner(tab, owner)
      pane.tabs.push(tab)
      if (makeView) views.ensureView({ pane, tab }, makeView)
      if (activate) setActive(pane, tab)
      else changed(pane)
      return tab.id
    },

    closeTab(pane: BrowserPaneRecord, tabId: string): void {
      manager.agents.signInWindows.find(pane, tabId)?.view.close()
      const place = pane.tabs.findIndex(({ id }) => id === tabId)
      const [tab] = place < 0 ? [] : pane.tabs.splice(place, 1)
      if (!tab) return
      if (pane.tabs.length === 0) pane.tabs.push(tabFor())
      pane.notice = undefined
      if (!tab.agent) pane.closed.push({ url: tab.url, title: tab.title })
      pane.closed.splice(0, pane.closed.length - MAX_CLOSED_TABS)
      views.destroyTab({ pane, tab })
      if (tab.id === pane.activeTabId) setActive(pane, pane.tabs[Math.min(place, pane.tabs.length - 1)]!)
      else changed(pane)
    },

    cycleTab(pane: BrowserPaneRecord, step: 1 | -1): void {
      activateTab(pane, pane.tabs.at((pane.tabs.indexOf(activeTab(pane)) + step) % pane.tabs.length)?.id)
    },
  }
}
