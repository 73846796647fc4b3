import { resolveNavigation } from '#shared/browser'
import type { BrowserTab } from '#shared/state'
import type { BrowserTabManager } from './manager.ts'
import { activeTab, type BrowserPaneRecord, type BrowserTabRecord, makeTab } from './records.ts'
import { oldestTab, placesOf } from './suspension.ts'
import type { MakeView } from './views.ts'

const MAX_TABS_PER_PANE = 16
/** Of tabs with a live page, in the whole application. */
const MAX_TABS_TOTAL = 28
const MAX_CLOSED_TABS = 10

/** The tab strip of a pane. */
export function createTabs(manager: BrowserTabManager) {
  const { deps, reports, views, panes } = manager

  const tabFor = (url = '', title = '') => {
    const resolved = (typed: string) => resolveNavigation(typed, deps.searchTemplate())
    return makeTab(resolved(url) || resolved(deps.homepage()) || 'about:blank', title)
  }

  function changed(pane: BrowserPaneRecord) {
    reports.broadcast(pane)
    reports.schedulePersist(pane)
  }

  function setActive(pane: BrowserPaneRecord, tab: BrowserTabRecord) {
    const left = pane.tabs.find(({ id }) => id === pane.activeTabId)
    if (left) left.lastActiveAt = Date.now()
    if (left?.htmlFullscreen) {
      left.view?.exitFullscreen()
      pane.owner?.page.send('browser:fullscreenToggle', { paneId: pane.paneId, on: false })
    }
    Object.assign(pane, { activeTabId: tab.id, notice: undefined })
    tab.lastActiveAt = Date.now()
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
      const entries = saved.filter(({ url }) => url.trim()).slice(0, MAX_TABS_PER_PANE)
      pane.tabs = entries.length > 0 ? entries.map(({ url, title }) => tabFor(url, title)) : [tabFor()]
      pane.activeTabId = pane.tabs[Math.min(activeIndex, pane.tabs.length - 1)]!.id
    },

    openTab(
      pane: BrowserPaneRecord,
      url?: string,
      { activate = true, makeView }: { activate?: boolean; makeView?: MakeView } = {},
    ): string | undefined {
      const refusal = makeRoom(pane)
      if (refusal) return void reports.showNotice(pane, refusal)
      const tab = tabFor(url)
      pane.tabs.push(tab)
      if (makeView) views.ensureView({ pane, tab }, makeView)
      if (activate) setActive(pane, tab)
      else changed(pane)
      return tab.id
    },

    closeTab(pane: BrowserPaneRecord, tabId: string): void {
      const place = pane.tabs.findIndex(({ id }) => id === tabId)
      const [tab] = place < 0 ? [] : pane.tabs.splice(place, 1)
      if (!tab) return
      if (pane.tabs.length === 0) pane.tabs.push(tabFor())
      pane.notice = undefined
      pane.closed.push({ url: tab.url, title: tab.title })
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
