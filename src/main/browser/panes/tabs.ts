import type { DesktopWindow, Dialogs } from '#desktop'
import { createEvents } from '#shared/base'
import { isBlankPage, MAX_TABS, resolveNavigation } from '#shared/browser'
import type { BrowserTab } from '#shared/window/state'
import { addNote } from './agents/notes.ts'
import { markOwner, restoreOwner } from './agents/ownership.ts'
import type { AgentOwner } from './agents/types.ts'
import type { Profiles } from './profiles.ts'
import { askToLeave } from './questions.ts'
import {
  activeTab,
  type BrowserPaneRecord,
  type BrowserTabRecord,
  isSeen,
  makeTab,
  type Panes,
  type TabPlace,
} from './records.ts'
import type { Reports } from './reports.ts'
import { asksToStay, hasChoices, hasText, oldestTab, placesOf } from './suspension.ts'
import type { MakeView, Views } from './views.ts'

/** Of tabs with a live page, in the whole application. */
const MAX_TABS_TOTAL = 28
const MAX_CLOSED_TABS = 10
/** Of local pages in a pane that nobody uses: agents name more and more of them. */
const MAX_UNUSED = 8

const isPage = ({ url }: BrowserTab) => url.trim() !== ''
const isLocal = ({ url }: { url: string }) => url.startsWith('file:')

interface TabEvents {
  /** Another tab is the active one, or the pane has another profile. */
  activated: [pane: BrowserPaneRecord]
}

export interface TabsDeps {
  panes: Panes
  reports: Pick<Reports, 'broadcast' | 'schedulePersist' | 'showNotice'>
  views: Pick<Views, 'on' | 'ensureView' | 'destroyTab' | 'mountActive' | 'suspendTab'>
  profiles: Pick<Profiles, 'resolveProfile'>
  dialogs: Pick<Dialogs, 'message'>
  searchTemplate(): string
  homepage(): string
  /** The agent pane still exists, though its program may sleep. */
  agentPaneAlive(agentPaneId: string): boolean
}

interface OpenTabOptions {
  activate?: boolean
  /** A tab that has the address already is shown. */
  once?: boolean
  makeView?: MakeView
  owner?: AgentOwner
  /** The tab whose page opens it. */
  opener?: BrowserTabRecord
}

/** The tab strips of the panes. */
export function createTabs(deps: TabsDeps) {
  const { panes, reports, views, profiles, dialogs, searchTemplate, homepage, agentPaneAlive } = deps
  const events = createEvents<TabEvents>('browser')

  const resolved = (typed: string) => resolveNavigation(typed, searchTemplate())
  const tabFor = (url = '', title = '') => makeTab(resolved(url) || resolved(homepage()) || 'about:blank', title)

  function restored(saved: BrowserTab, placed: readonly BrowserTabRecord[]) {
    const tab = tabFor(saved.url, saved.title)
    tab.usedByHuman = saved.own
    restoreOwner(tab, saved, placed, agentPaneAlive)
    return tab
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
    tab.seenByHuman ||= pane.owner !== undefined
    views.mountActive(pane)
    events.emit('activated', pane)
    changed(pane)
  }

  /** The reason why there is no room for another tab. */
  function makeRoom(pane: BrowserPaneRecord): string | undefined {
    if (pane.tabs.length >= MAX_TABS) return `Больше ${MAX_TABS} вкладок на панель не открываем — закройте лишние.`
    if (placesOf(panes.values()).filter(({ tab }) => tab.view).length < MAX_TABS_TOTAL) return undefined
    const oldest = oldestTab(panes.values())
    if (!oldest) return `Достигнут предел в ${MAX_TABS_TOTAL} живых вкладок на приложение.`
    views.suspendTab(oldest)
  }

  function activateTab(pane: BrowserPaneRecord, tabId: string | undefined) {
    const tab = pane.tabs.find(({ id }) => id === tabId)
    if (tab && tab.id !== pane.activeTabId) setActive(pane, tab)
  }

  /** Without pages: only a tab that is shown gets one. */
  function restoreTabs(pane: BrowserPaneRecord, saved: readonly BrowserTab[], activeIndex: number) {
    const entries = saved.filter(isPage)
    const wanted = entries[activeIndex]
    // What agents have named while the pane was closed makes room for what the human has opened.
    for (const entry of entries.filter((each) => each !== wanted && isLocal(each)))
      if (entries.length > MAX_TABS) entries.splice(entries.indexOf(entry), 1)
    entries.splice(MAX_TABS)
    pane.tabs = []
    for (const entry of entries) pane.tabs.push(restored(entry, pane.tabs))
    if (entries.length === 0) pane.tabs.push(tabFor())
    pane.activeTabId = pane.tabs.at(wanted ? entries.indexOf(wanted) : -1)!.id
  }

  /** One that the user has not closed himself comes back after all of his own. */
  function closeTab(pane: BrowserPaneRecord, tabId: string, isAsked = true) {
    const place = pane.tabs.findIndex(({ id }) => id === tabId)
    const [tab] = place < 0 ? [] : pane.tabs.splice(place, 1)
    if (!tab) return
    if (pane.tabs.length === 0) pane.tabs.push(tabFor())
    pane.notice = undefined
    if (!tab.agent || tab.agent.lent) pane.closed[isAsked ? 'push' : 'unshift']({ url: tab.url, title: tab.title })
    pane.closed.splice(0, pane.closed.length - MAX_CLOSED_TABS)
    views.destroyTab({ pane, tab })
    if (tab.id === pane.activeTabId) setActive(pane, pane.tabs[Math.min(place, pane.tabs.length - 1)]!)
    else changed(pane)
  }

  function openTab(
    pane: BrowserPaneRecord,
    url?: string,
    { activate = true, once, makeView, owner, opener }: OpenTabOptions = {},
  ): string | undefined {
    const present = once && pane.tabs.find((tab) => tab.url === url)
    if (present) {
      activateTab(pane, present.id)
      return present.id
    }
    const refusal = makeRoom(pane)
    if (refusal) return void reports.showNotice(pane, refusal)
    const tab = tabFor(url)
    if (owner) markOwner(tab, owner)
    else if (url) tab.usedByHuman = true
    tab.openedBy = opener?.id
    // Its page lives with the opener's cookies, also when the agent whose tab that was has gone.
    if (opener?.profileId) tab.profileId = opener.profileId
    pane.tabs.push(tab)
    if (makeView) views.ensureView({ pane, tab }, makeView)
    if (activate) setActive(pane, tab)
    else changed(pane)
    return tab.id
  }

  /** False: he stays. A page that goes meanwhile needs no answer. */
  async function ask({ pane, tab }: TabPlace, window: DesktopWindow | undefined, byAgent: boolean): Promise<boolean> {
    const { view } = tab
    if (!view) return true
    const { activeTabId } = pane
    const gone = new AbortController()
    const forget = view.on('closed', () => gone.abort())
    activateTab(pane, tab.id)
    const title = isSeen({ pane, tab }) ? undefined : tab.title || tab.url
    const left = await askToLeave(dialogs, window, { title, asked: !byAgent, signal: gone.signal })
    forget()
    if (left) activateTab(pane, activeTabId)
    return left || view.isClosed()
  }

  /**
   * Whether the human leaves these pages for good. Those in which he has done something may ask him first, over the window
   * from which he closes them; none is closed before he has left all. `byAgent`: the agent that closes them does not know what
   * he has written there, so he is asked also where the page itself would not.
   */
  async function mayLeave(
    places: readonly TabPlace[],
    window: DesktopWindow | undefined,
    byAgent = false,
  ): Promise<boolean> {
    const asksHim = async (place: TabPlace) => (await asksToStay(place)) || (byAgent && (await hasText(place)))
    const asking = await Promise.all(places.map(asksHim))
    for (const place of places.filter((_place, index) => asking[index])) {
      const { tab } = place
      // A second press gets the answer to the first one's question.
      tab.leaving ??= ask(place, window, byAgent).finally(() => {
        tab.leaving = undefined
      })
      if (!(await tab.leaving)) return false
    }
    return true
  }

  /** The page may have changed since it was loaded. What the human has done in it stays. */
  async function bringUpToDate(place: TabPlace) {
    const isUsed = (await hasChoices(place)) || (await asksToStay(place))
    if (!isUsed && !place.tab.hasWriting) place.tab.view?.reload()
  }

  views.on('closedItself', ({ pane, tab }) => {
    const { notice } = pane
    closeTab(pane, tab.id)
    // The tab may have come only for a file, and the notice tells what became of that.
    pane.notice = notice
    // Its agent hears of it where it has clicked, also when the file is whole only later.
    const opener = pane.tabs.find(({ id, agent }) => id === tab.openedBy && agent?.paneId === tab.agent?.paneId)
    if (!opener) return
    for (const note of tab.agentNotes) addNote(opener.agentNotes, note)
    tab.agentNotes = opener.agentNotes
  })

  /** For another local page that the human hasn't asked for. Those go that he hasn't looked at for longest. */
  function closeUnused(pane: BrowserPaneRecord) {
    const unused = pane.tabs
      .filter((tab) => isLocal(tab) && tab.id !== pane.activeTabId && !tab.agent && tab.humanAt === undefined)
      .sort((a, b) => a.lastActiveAt - b.lastActiveAt)
    const surplus = Math.max(0, unused.length + 1 - MAX_UNUSED, pane.tabs.length + 1 - MAX_TABS)
    for (const { id } of unused.slice(0, surplus)) closeTab(pane, id, false)
  }

  return {
    on: events.on,
    activateTab,
    restoreTabs,
    openTab,
    closeTab,

    /** The human closes the tab. */
    async leaveTab(pane: BrowserPaneRecord, tabId: string, window = pane.owner): Promise<void> {
      const tab = pane.tabs.find(({ id }) => id === tabId)
      const isUsed = tab && (tab.isTouched || tab.popups.size > 0)
      if (isUsed && !(await mayLeave([{ pane, tab }], window))) return
      // A pane that has gone during the question would get a new page.
      if (panes.get(pane.paneId) === pane) closeTab(pane, tabId)
    },

    /** Before panes go with their pages. */
    mayLeavePages: (
      window: DesktopWindow,
      wanted: Iterable<BrowserPaneRecord> = panes.values(),
      byAgent = false,
    ): Promise<boolean> => mayLeave(placesOf(wanted), window, byAgent),

    /** For a pane that an agent raised before any window had shown it. Nothing is shown yet. */
    mergeSavedTabs(pane: BrowserPaneRecord, saved: readonly BrowserTab[], activeIndex: number): void {
      const former = activeTab(pane)
      const isBlank = ({ agent, url }: BrowserTabRecord) => !agent && url === resolved(homepage())
      for (const tab of pane.tabs.filter(isBlank)) views.destroyTab({ pane, tab })
      const kept = pane.tabs.filter((tab) => !isBlank(tab))
      const added: BrowserTabRecord[] = []
      let wanted: BrowserTabRecord | undefined
      for (const [place, entry] of saved.filter(isPage).entries()) {
        const placed = [...kept, ...added]
        let tab = placed.find(({ url }) => url === resolved(entry.url))
        if (!tab && placed.length < MAX_TABS) {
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

    /**
     * The human hasn't asked for the page: where he has done something, or is at a site, his own one stays before him. A local
     * page has mostly come this way itself.
     */
    async offerPage(pane: BrowserPaneRecord, url: string): Promise<void> {
      const present = pane.tabs.find((tab) => tab.url === url)
      if (present) return bringUpToDate({ pane, tab: present })
      const before = activeTab(pane)
      const isBlank = isBlankPage(before.url, homepage())
      const isUsed = before.humanAt !== undefined || pane.barsInUse
      const activate = !isUsed && (isBlank || isLocal(before))
      closeUnused(pane)
      const opened = openTab(pane, url, { activate })
      const tab = pane.tabs.find(({ id }) => id === opened)
      // Its title tells the human what has come.
      if (tab) views.ensureView({ pane, tab })
      if (tab && activate && isBlank) closeTab(pane, before.id, false)
    },

    cycleTab(pane: BrowserPaneRecord, step: 1 | -1): void {
      activateTab(pane, pane.tabs.at((pane.tabs.indexOf(activeTab(pane)) + step) % pane.tabs.length)?.id)
    },

    /** The same addresses are loaded anew, with the other profile's cookies. */
    setPaneProfile(pane: BrowserPaneRecord, wanted: string): void {
      const profileId = profiles.resolveProfile(wanted)
      if (profileId === pane.profileId) return
      for (const tab of pane.tabs) views.destroyTab({ pane, tab })
      pane.profileId = profileId
      const addresses = pane.tabs.map(({ url, title, usedByHuman: own }) => ({ url, title, own }))
      restoreTabs(pane, addresses, pane.tabs.indexOf(activeTab(pane)))
      views.mountActive(pane)
      events.emit('activated', pane)
      changed(pane)
    },
  }
}

export type Tabs = ReturnType<typeof createTabs>
