// What pages learn of a pane: its state at most ten times a second, and its tabs to keep once they have settled.

import { type BrowserPaneState, type BrowserTabs, type BrowserTabView, isMadeByPage } from '#shared/browser'
import { pickView } from './agents/pick-record.ts'
import { hostOf } from './external.ts'
import { activeTab, type BrowserPaneRecord, type BrowserTabRecord, isShown, type Panes } from './records.ts'

const STATE_THROTTLE_MS = 100
const PERSIST_DEBOUNCE_MS = 800
/** Some pages change their title for ever. */
const PERSIST_LIMIT_MS = 5000
/** A picture opened from a data: address may be megabytes, which every change of the workspaces would write anew. */
const MAX_KEPT_ADDRESS = 100_000
/** A notice stays long enough to be read. */
const noticeMs = (text: string) => Math.min(15_000, 4000 + 50 * text.length)

function tabView(tab: BrowserTabRecord): BrowserTabView {
  const { id, url, title, loading, canGoBack, canGoForward, favicon, zoom, view, agent, profileId } = tab
  const optional = {
    ...(favicon && { favicon }),
    ...(zoom !== 100 && { zoom }),
    ...(!view && { suspended: true as const }),
    ...(agent && { agent: { paneId: agent.paneId, ...(profileId && { isolated: true as const }) } }),
  }
  return { id, url, title, loading, canGoBack, canGoForward, ...optional }
}

export const tabViews = ({ tabs }: BrowserPaneRecord): BrowserTabView[] => tabs.map(tabView)

function agentStrips({ agentBusy, agentBlockedUntil, helpRequest: help, picking, picks }: BrowserPaneRecord) {
  return {
    ...(agentBusy && { agentBusy }),
    ...(agentBlockedUntil > Date.now() && { agentBlockedUntil }),
    ...(help && { humanRequest: { reason: help.reason, until: help.until, tabId: help.tabId } }),
    ...(picking && { picking }),
    ...(picks.length > 0 && { picks: picks.map(({ pick }) => pickView(pick)) }),
  }
}

function stateOf(pane: BrowserPaneRecord): Omit<BrowserPaneState, 'owned'> {
  const { paneId, profileId, activeTabId, notice, logins, savePrompt: offer } = pane
  const { error = null, find, auth, localWish } = activeTab(pane)
  const authPrompt = auth && {
    id: auth.id,
    host: auth.host,
    realm: auth.realm,
    proxy: auth.proxy,
    savedUser: auth.savedUser,
  }
  const savePrompt = offer && { id: offer.id, origin: offer.origin, username: offer.username, update: offer.update }
  const localPrompt = localWish?.open ? hostOf(localWish.origin) : undefined
  const strips = { notice, authPrompt, savePrompt, localPrompt, ...agentStrips(pane) }
  return { paneId, profileId, tabs: tabViews(pane), activeTabId, error, find, logins, ...strips }
}

/** What an agent opened behind the human's back ends with the agent. */
const isKept = ({ url, profileId, agent, seenByHuman }: BrowserTabRecord) =>
  url.length <= MAX_KEPT_ADDRESS && !isMadeByPage(url) && !profileId && (!agent || seenByHuman)

export function createReports(panes: Panes) {
  const isLive = (pane: BrowserPaneRecord) => panes.get(pane.paneId) === pane
  const statePlanned = new WeakSet<BrowserPaneRecord>()
  const persists = new Map<BrowserPaneRecord, { timer: NodeJS.Timeout; dueAt: number }>()
  /** What its window's page knows. */
  const persisted = new WeakMap<BrowserPaneRecord, string>()
  const noticeTimers = new WeakMap<BrowserPaneRecord, NodeJS.Timeout>()

  function sendState(pane: BrowserPaneRecord) {
    statePlanned.delete(pane)
    if (!isLive(pane)) return
    const state = stateOf(pane)
    for (const page of pane.subscribers) {
      if (page.isDestroyed()) pane.subscribers.delete(page)
      else page.send('browser:state', { ...state, owned: page.window === pane.owner })
    }
  }

  function broadcast(pane: BrowserPaneRecord) {
    if (statePlanned.has(pane)) return
    statePlanned.add(pane)
    setTimeout(sendState, STATE_THROTTLE_MS, pane).unref()
  }

  function tabsToKeep(pane: BrowserPaneRecord): BrowserTabs {
    const keptTabs = pane.tabs.filter(isKept)
    const tabs = keptTabs.map(({ url, title, agent, usedByHuman }) => ({
      url,
      ...(title && { title }),
      ...(agent && { agent: { paneId: agent.paneId } }),
      ...(usedByHuman && (!agent || agent.lent) && { own: true }),
    }))
    return { paneId: pane.paneId, tabs, activeIndex: Math.max(0, keptTabs.indexOf(activeTab(pane))) }
  }

  function persist(pane: BrowserPaneRecord) {
    clearTimeout(persists.get(pane)?.timer)
    persists.delete(pane)
    const { owner } = pane
    if (!isLive(pane) || !owner) return
    const kept = tabsToKeep(pane)
    const text = JSON.stringify(kept)
    if (text === persisted.get(pane)) return
    persisted.set(pane, text)
    owner.page.send('browser:persist', kept)
  }

  function schedulePersist(pane: BrowserPaneRecord) {
    const planned = persists.get(pane)
    clearTimeout(planned?.timer)
    const dueAt = planned?.dueAt ?? Date.now() + PERSIST_LIMIT_MS
    const wait = Math.min(PERSIST_DEBOUNCE_MS, Math.max(0, dueAt - Date.now()))
    persists.set(pane, { timer: setTimeout(persist, wait, pane).unref(), dueAt })
  }

  return {
    broadcast,

    persist,

    schedulePersist,

    /** For a page that has just begun to show the pane: it may have missed what was told before. */
    persistAnew(pane: BrowserPaneRecord): void {
      persisted.delete(pane)
      schedulePersist(pane)
    },

    /**
     * For the last moment in which pages can still save them. A page that is still loading has planned nothing yet.
     * `keep` gets those whose window has closed.
     */
    persistNow(keep: (tabs: BrowserTabs) => void): void {
      for (const pane of panes.values()) {
        if (pane.owner) persist(pane)
        else if (pane.hasSavedTabs) keep(tabsToKeep(pane))
      }
    },

    showNotice(pane: BrowserPaneRecord, text: string): void {
      if (pane.notice === text) return
      pane.notice = text
      broadcast(pane)
      const hide = () => {
        // Who looks at something else reads it when he comes back.
        if (!isShown(pane)) return
        Object.assign(pane, { notice: undefined, onShown: undefined })
        broadcast(pane)
      }
      pane.onShown = () => {
        clearTimeout(noticeTimers.get(pane))
        noticeTimers.set(pane, setTimeout(hide, noticeMs(text)).unref())
      }
      pane.onShown()
    },
  }
}

export type Reports = ReturnType<typeof createReports>
