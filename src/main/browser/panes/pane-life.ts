// A pane comes with the first window or agent that needs it. The window that attached it last shows it, and it lives on
// without one until it is closed.

import type { AppPage, DesktopWindow, Rect } from '#desktop'
import type { BrowserPreview } from '#shared/browser'
import type { BrowserTab } from '#shared/window/state'
import { applyBounds, applyVisible, detachViewFromWindow } from './placing.ts'
import type { Profiles } from './profiles.ts'
import { activeTab, type BrowserPaneRecord, makePane } from './records.ts'
import type { Reports } from './reports.ts'
import {
  asksToStay,
  hasChoices,
  holdsAgentInput,
  idleTabs,
  placesOf,
  SUSPEND_TICK_MS,
  siteMemoryOf,
} from './suspension.ts'
import type { Tabs } from './tabs.ts'
import type { Views } from './views.ts'

/** One place is left for the agent's own tab. */
const MAX_SAVED_HEADLESS = 15

interface SavedPane {
  profileId?: string
  tabs: readonly BrowserTab[]
  activeIndex: number
}

export interface PaneLifeDeps {
  panes: Map<string, BrowserPaneRecord>
  reports: Pick<Reports, 'broadcast' | 'persist' | 'persistAnew'>
  views: Pick<Views, 'ensureView' | 'destroyTab' | 'mountActive' | 'suspendTab'>
  tabs: Pick<Tabs, 'restoreTabs' | 'mergeSavedTabs' | 'setPaneProfile'>
  profiles: Pick<Profiles, 'resolveProfile'>
  homepage(): string
}

export function createPaneLife({ panes, reports, views, tabs, profiles, homepage }: PaneLifeDeps) {
  const watched = new WeakSet<DesktopWindow>()
  const boundsScheduled = new WeakSet<BrowserPaneRecord>()
  /** Runs only while there is a pane. */
  let suspendTimer: NodeJS.Timeout | undefined
  let lookedAt = 0

  const ownedBy = (window: DesktopWindow) => [...panes.values()].filter(({ owner }) => owner === window)

  async function suspendIdle() {
    const now = Date.now()
    // The computer has slept, and its agents with it: they go on with their pages only now. At the first look none is idle yet.
    if (now - lookedAt > 2 * SUSPEND_TICK_MS) {
      for (const { tab } of placesOf(panes.values())) if (tab.agent) tab.lastActiveAt = now
    }
    lookedAt = now
    const idle = () => idleTabs(panes.values(), Date.now())
    for (const place of idle()) {
      if ((await hasChoices(place)) || (await holdsAgentInput(place)) || (await asksToStay(place))) {
        place.tab.lastActiveAt = Date.now()
        continue
      }
      const siteMemory = await siteMemoryOf(place)
      if (!idle().some(({ tab }) => tab === place.tab)) continue
      place.tab.siteMemory = siteMemory
      views.suspendTab(place)
    }
  }

  function createPane(paneId: string, saved: SavedPane, hasSavedTabs: boolean) {
    const pane = makePane(paneId, profiles.resolveProfile(saved.profileId), hasSavedTabs)
    tabs.restoreTabs(pane, saved.tabs, saved.activeIndex)
    if (panes.size === 0) suspendTimer = setInterval(suspendIdle, SUSPEND_TICK_MS).unref()
    panes.set(paneId, pane)
    return pane
  }

  /** The tabs and their pages live on without a window. */
  function release(pane: BrowserPaneRecord) {
    detachViewFromWindow(pane)
    Object.assign(pane, { owner: undefined, barsInUse: false })
    activeTab(pane).lastActiveAt = Date.now()
    reports.broadcast(pane)
  }

  function watch(window: DesktopWindow) {
    if (watched.has(window)) return
    watched.add(window)
    const each = (act: (pane: BrowserPaneRecord) => void) => () => ownedBy(window).forEach(act)
    for (const event of ['minimize', 'hide', 'restore', 'show'] as const) window.on(event, each(applyVisible))
    // The page may have reported its hole before the window's new size was known here.
    window.on('resize', each(applyBounds))
    window.on('leaveFullScreen', () => {
      for (const { tab } of placesOf(ownedBy(window))) if (tab.htmlFullscreen) tab.view?.exitFullscreen()
    })
    window.on('closed', each(release))
    window.page.on('gone', each(release))
    window.page.on('navigated', ({ sameDocument }) => sameDocument || each(release)())
  }

  return {
    attach(sender: AppPage, paneId: string, saved: SavedPane): void {
      if (!paneId || sender.isDestroyed()) return
      const pane = panes.get(paneId) ?? createPane(paneId, saved, saved.tabs.length > 0)
      // The name of a deleted profile stays in the saved pane. It must not take the pages to whatever the default is now.
      const { profileId } = saved
      if (profileId && profiles.resolveProfile(profileId) === profileId) tabs.setPaneProfile(pane, profileId)
      pane.subscribers.add(sender)
      if (!pane.hasSavedTabs && saved.tabs.length > 0) tabs.mergeSavedTabs(pane, saved.tabs, saved.activeIndex)
      pane.hasSavedTabs = true
      activeTab(pane).seenByHuman = true
      if (pane.owner !== sender.window) {
        detachViewFromWindow(pane)
        Object.assign(pane, { owner: sender.window, rect: undefined, visible: true, barsInUse: false })
        watch(sender.window)
        views.mountActive(pane)
        reports.persistAnew(pane)
      }
      reports.broadcast(pane)
    },

    detach(sender: AppPage, pane: BrowserPaneRecord): void {
      pane.subscribers.delete(sender)
      if (pane.owner === sender.window) release(pane)
    },

    /** For an agent, in a pane that no window has shown yet. */
    ensureHeadless(
      paneId: string,
      {
        url = homepage(),
        tabs: kept = [],
        profileId,
      }: { url?: string; tabs?: readonly BrowserTab[]; profileId?: string },
    ): { paneId: string; tabId: string; headless: boolean } {
      let pane = panes.get(paneId)
      if (!pane) {
        const saved = kept.filter((tab) => tab.url.trim()).slice(0, MAX_SAVED_HEADLESS)
        pane = createPane(paneId, { profileId, tabs: [...saved, { url }], activeIndex: saved.length }, false)
        views.ensureView({ pane, tab: activeTab(pane) })
        reports.broadcast(pane)
      }
      return { paneId, tabId: activeTab(pane).id, headless: pane.owner === undefined }
    },

    closePane(pane: BrowserPaneRecord): void {
      // An archived workspace gets its tabs back as they are now.
      reports.persist(pane)
      pane.helpRequest?.settle('closed')
      for (const tab of pane.tabs) views.destroyTab({ pane, tab })
      panes.delete(pane.paneId)
      if (panes.size === 0) clearInterval(suspendTimer)
    },

    /** Applied once in a turn of the event loop, however many come. */
    setBounds(sender: AppPage, pane: BrowserPaneRecord, rect: Rect): void {
      if (pane.owner !== sender.window) return
      pane.rect = rect
      if (boundsScheduled.has(pane)) return
      boundsScheduled.add(pane)
      setImmediate(() => {
        boundsScheduled.delete(pane)
        applyBounds(pane)
      })
    },

    setVisible(sender: AppPage, pane: BrowserPaneRecord, visible: boolean): void {
      if (pane.owner !== sender.window) return
      if (pane.visible && !visible) activeTab(pane).lastActiveAt = Date.now()
      pane.visible = visible
      // A page that was given up comes back only when the human asks for it.
      if (visible && !pane.attached && !activeTab(pane).error) {
        views.mountActive(pane)
        reports.broadcast(pane)
      } else applyVisible(pane)
    },

    /** The window's keyboard is in the bars of this pane; without an id in none. */
    useBars(window: DesktopWindow, paneId: string): void {
      for (const pane of ownedBy(window)) pane.barsInUse = pane.paneId === paneId
    },

    /** Until the window or its page asks for them again. */
    hideAllForWindow(window: DesktopWindow): void {
      for (const { attached } of ownedBy(window)) attached?.surface.setVisible(false)
    },

    async preview(sender: AppPage, pane: BrowserPaneRecord): Promise<BrowserPreview | null> {
      const { id: tabId, url, view } = activeTab(pane)
      const isCurrent = () => pane.owner === sender.window && pane.attached === view && activeTab(pane).url === url
      const picture = isCurrent() ? await view?.surface.capture() : undefined
      return picture && isCurrent()
        ? { tabId, url, image: `data:image/jpeg;base64,${Buffer.from(picture).toString('base64')}` }
        : null
    },
  }
}

export type PaneLife = ReturnType<typeof createPaneLife>
