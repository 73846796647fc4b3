import type {
  AppPage,
  Clipboard,
  DesktopWindow,
  Dialogs,
  Partition,
  PartitionRules,
  Rect,
  SystemOpener,
  WebHost,
  WebView,
} from '#desktop'
import { createEvents } from '#shared/base'
import type { BrowserPreview, BrowserProfiles } from '#shared/browser'
import type { BrowserTab } from '#shared/window/state'
import { type AgentDeps, createAgents } from './agents/agents.ts'
import { createCommands } from './commands.ts'
import { createDownloads } from './downloads.ts'
import { type AppHotkeys, createKeys } from './keys.ts'
import { createLocalAccess } from './local-access.ts'
import { createLogins, type LoginsDeps } from './logins/logins.ts'
import type { Profiles } from './profiles.ts'
import { activeTab, agentActive, type BrowserPaneRecord, isOnScreen, isSeen, type TabPlace } from './records.ts'
import { clampRect, sameRect } from './rect.ts'
import { createReports } from './reports.ts'
import { idleTabs, placesOf, SUSPEND_TICK_MS } from './suspension.ts'
import { createTabs } from './tabs.ts'
import { createViews } from './views.ts'

export interface ManagerDeps extends LoginsDeps, AgentDeps {
  web: WebHost
  rules: PartitionRules
  profiles: Profiles
  dialogs: Dialogs
  clipboard: Pick<Clipboard, 'writeText'>
  system: Pick<SystemOpener, 'openAddress' | 'openPath'>
  searchTemplate(): string
  homepage(): string
  downloadsAllowed(): boolean
  downloadsFolder(): Promise<string>
  hotkeysOf(window: DesktopWindow): AppHotkeys | undefined
}

export interface ManagerEvents {
  /** A tab has got a page, which has loaded nothing yet. */
  view: [place: TabPlace, view: WebView]
  /** Another tab is the active one, or the pane has another profile. */
  activated: [place: TabPlace]
  /** The tab's `auth` has just been set; pages hear of it afterwards. */
  auth: [place: TabPlace]
  profileDeleted: [profileId: string]
}

interface SavedPane {
  profileId?: string
  tabs: readonly BrowserTab[]
  activeIndex: number
}

/** One place is left for the agent's own tab. */
const MAX_SAVED_HEADLESS = 15

/** A page that no window shows is driven at a size of its own. */
const refreshViewports = ({ tabs }: BrowserPaneRecord) => {
  for (const { driver } of tabs) driver?.refreshViewport()
}

export const partitionFor = (profileId: string): string => `agent-${profileId}`

/** The browser panes of all windows. A pane's page lies over the hole of the window that attached the pane last. */
export class BrowserTabManager {
  readonly panes = new Map<string, BrowserPaneRecord>()
  readonly events = createEvents<ManagerEvents>('browser')
  readonly reports = createReports(this.panes)
  readonly views: ReturnType<typeof createViews>
  readonly tabs: ReturnType<typeof createTabs>
  readonly commands: ReturnType<typeof createCommands>
  readonly logins: ReturnType<typeof createLogins>
  readonly agents: ReturnType<typeof createAgents>
  readonly localAccess: ReturnType<typeof createLocalAccess>
  readonly onDownload: ReturnType<typeof createDownloads>
  private readonly watched = new WeakSet<DesktopWindow>()
  private readonly boundsScheduled = new WeakSet<BrowserPaneRecord>()
  /** Runs only while there is a pane. */
  private suspendTimer: NodeJS.Timeout | undefined

  constructor(readonly deps: ManagerDeps) {
    this.onDownload = createDownloads({
      allowed: deps.downloadsAllowed,
      folder: deps.downloadsFolder,
      dialogs: deps.dialogs,
    })
    this.views = createViews(this)
    this.tabs = createTabs(this)
    this.commands = createCommands(this)
    this.logins = createLogins(this, deps)
    this.agents = createAgents(this, deps)
    this.localAccess = createLocalAccess(this)
    this.events.on('view', createKeys(this, deps.hotkeysOf))
  }

  sessionFor(profileId: string): Partition {
    const { web, rules, profiles } = this.deps
    const localAccess = () => profiles.localSites(profileId).flatMap(({ origin, allowed }) => (allowed ? origin : []))
    return web.partition(partitionFor(profileId), { ...rules, localAccess })
  }

  attach(sender: AppPage, paneId: string, saved: SavedPane): void {
    if (!paneId || sender.isDestroyed()) return
    const pane = this.panes.get(paneId) ?? this.createPane(paneId, saved, saved.tabs.length > 0)
    if (saved.profileId) this.setPaneProfile(pane, saved.profileId)
    pane.subscribers.add(sender)
    if (!pane.hasSavedTabs && saved.tabs.length > 0) this.tabs.mergeSavedTabs(pane, saved.tabs, saved.activeIndex)
    pane.hasSavedTabs = true
    activeTab(pane).seenByHuman = true
    if (pane.owner !== sender.window) {
      this.detachViewFromWindow(pane)
      Object.assign(pane, { owner: sender.window, rect: undefined, visible: true })
      this.watch(sender.window)
      this.mountActive(pane)
      this.reports.schedulePersist(pane)
    }
    this.reports.broadcast(pane)
  }

  detach(sender: AppPage, pane: BrowserPaneRecord): void {
    pane.subscribers.delete(sender)
    if (pane.owner === sender.window) this.release(pane)
  }

  /** For an agent, in a pane that no window has shown yet. */
  ensureHeadless(
    paneId: string,
    {
      url = this.deps.homepage(),
      tabs = [],
      profileId,
    }: { url?: string; tabs?: readonly BrowserTab[]; profileId?: string },
  ): { paneId: string; tabId: string; headless: boolean } {
    let pane = this.panes.get(paneId)
    if (!pane) {
      const saved = tabs.filter((tab) => tab.url.trim()).slice(0, MAX_SAVED_HEADLESS)
      pane = this.createPane(paneId, { profileId, tabs: [...saved, { url }], activeIndex: saved.length }, false)
      this.views.ensureView({ pane, tab: activeTab(pane) })
      this.reports.broadcast(pane)
    }
    return { paneId, tabId: activeTab(pane).id, headless: pane.owner === undefined }
  }

  closePane(pane: BrowserPaneRecord): void {
    pane.helpRequest?.settle('closed')
    for (const tab of pane.tabs) this.views.destroyTab({ pane, tab })
    this.panes.delete(pane.paneId)
    if (this.panes.size === 0) clearInterval(this.suspendTimer)
  }

  /** Applied once in a turn of the event loop, however many come. */
  setBounds(sender: AppPage, pane: BrowserPaneRecord, rect: Rect): void {
    if (pane.owner !== sender.window) return
    pane.rect = rect
    if (this.boundsScheduled.has(pane)) return
    this.boundsScheduled.add(pane)
    setImmediate(() => {
      this.boundsScheduled.delete(pane)
      this.applyBounds(pane)
    })
  }

  setVisible(sender: AppPage, pane: BrowserPaneRecord, visible: boolean): void {
    if (pane.owner !== sender.window) return
    if (pane.visible && !visible) activeTab(pane).lastActiveAt = Date.now()
    pane.visible = visible
    // A page that was given up comes back only when the human asks for it.
    if (visible && !pane.attached && !activeTab(pane).error) {
      this.mountActive(pane)
      this.reports.broadcast(pane)
    } else this.applyVisible(pane)
  }

  /** Until the window or its page asks for them again. */
  hideAllForWindow(window: DesktopWindow): void {
    for (const { attached } of this.ownedBy(window)) attached?.surface.setVisible(false)
  }

  async preview(sender: AppPage, pane: BrowserPaneRecord): Promise<BrowserPreview | null> {
    const { id: tabId, url, view } = activeTab(pane)
    const isCurrent = () => pane.owner === sender.window && pane.attached === view && activeTab(pane).url === url
    const picture = isCurrent() ? await view?.surface.capture() : undefined
    return picture && isCurrent()
      ? { tabId, url, image: `data:image/jpeg;base64,${Buffer.from(picture).toString('base64')}` }
      : null
  }

  /** A page never takes the keyboard in a window that the human is not using. */
  focusPage(pane: BrowserPaneRecord, from = pane.owner): void {
    if (from === pane.owner && from?.isFocused()) pane.attached?.surface.focus()
  }

  mountActive(pane: BrowserPaneRecord): void {
    if (!pane.owner) return
    const view = this.views.ensureView({ pane, tab: activeTab(pane) })
    if (view !== pane.attached) {
      const left = pane.tabs.find((tab) => tab.view === pane.attached)
      if (left && agentActive(left) && left.agent && left.view?.isAudible()) left.view.setMuted(true)
      this.detachViewFromWindow(pane)
      pane.attached = view
      view.surface.mount(pane.owner)
      view.setMuted(false)
    }
    this.applyVisible(pane)
    this.applyBounds(pane)
  }

  detachViewFromWindow(pane: BrowserPaneRecord): void {
    pane.attached?.surface.unmount()
    // Else the view would appear at its old place when it comes back.
    pane.attached?.surface.setBounds({ x: 0, y: 0, width: 0, height: 0 })
    Object.assign(pane, { attached: undefined, appliedRect: undefined })
    refreshViewports(pane)
  }

  suspendTab(place: TabPlace): void {
    this.views.destroyTab(place)
    this.reports.broadcast(place.pane)
  }

  /** The same addresses are loaded anew, with the other profile's cookies. */
  setPaneProfile(pane: BrowserPaneRecord, wanted: string): void {
    const profileId = this.deps.profiles.resolveProfile(wanted)
    if (profileId === pane.profileId) return
    for (const tab of pane.tabs) this.views.destroyTab({ pane, tab })
    pane.profileId = profileId
    const addresses = pane.tabs.map(({ url, title }) => ({ url, title }))
    this.tabs.restoreTabs(pane, addresses, pane.tabs.indexOf(activeTab(pane)))
    this.mountActive(pane)
    this.events.emit('activated', { pane, tab: activeTab(pane) })
    this.reports.broadcast(pane)
    this.reports.schedulePersist(pane)
  }

  /** Its panes go on in the default profile: else their next page would fill the emptied storage again. */
  async deleteProfile(profileId: string): Promise<BrowserProfiles> {
    const { profiles } = this.deps
    if (!profiles.mayDelete(profileId)) return profiles.list()
    const saved = profiles.forget(profileId)
    for (const pane of this.panes.values()) this.setPaneProfile(pane, pane.profileId)
    this.events.emit('profileDeleted', profileId)
    await this.sessionFor(profileId)
      .erase({ keepFolder: true })
      .catch((error) => console.error('[browser] не удалось стереть данные партиции:', error))
    return saved
  }

  /** Of one profile or of all; answers of how many. */
  async clearProfileCaches(profileId?: string): Promise<number> {
    const chosen = this.deps.profiles.list().profiles.filter(({ id }) => !profileId || id === profileId)
    const clear = ({ id }: (typeof chosen)[number]) =>
      this.sessionFor(id)
        .clearCaches()
        .then(
          () => true,
          (error) => console.error('[browser] не удалось очистить кэш профиля', id, error),
        )
    return (await Promise.all(chosen.map(clear))).filter(Boolean).length
  }

  /** Ends all pages; their cookies are on the disk afterwards. */
  async dispose(): Promise<void> {
    for (const pane of [...this.panes.values()]) this.closePane(pane)
    await Promise.all([this.deps.web.close(), this.deps.credentials.written()])
  }

  private createPane(paneId: string, saved: SavedPane, hasSavedTabs: boolean): BrowserPaneRecord {
    const profileId = this.deps.profiles.resolveProfile(saved.profileId)
    const pane: BrowserPaneRecord = {
      paneId,
      profileId,
      tabs: [],
      activeTabId: '',
      subscribers: new Set(),
      visible: true,
      closed: [],
      hasSavedTabs,
      agentBusy: false,
      agentBlockedUntil: 0,
      picking: false,
      pickAttempt: 0,
      lastPick: 0,
      picks: [],
    }
    this.tabs.restoreTabs(pane, saved.tabs, saved.activeIndex)
    if (this.panes.size === 0) this.suspendTimer = setInterval(() => this.suspendIdle(), SUSPEND_TICK_MS).unref()
    this.panes.set(paneId, pane)
    return pane
  }

  private suspendIdle() {
    for (const place of idleTabs(this.panes.values(), Date.now())) this.suspendTab(place)
  }

  private ownedBy(window: DesktopWindow): BrowserPaneRecord[] {
    return [...this.panes.values()].filter(({ owner }) => owner === window)
  }

  /** The tabs and their pages live on without a window. */
  private release(pane: BrowserPaneRecord) {
    this.detachViewFromWindow(pane)
    pane.owner = undefined
    activeTab(pane).lastActiveAt = Date.now()
    this.reports.broadcast(pane)
  }

  private watch(window: DesktopWindow) {
    if (this.watched.has(window)) return
    this.watched.add(window)
    const each = (act: (pane: BrowserPaneRecord) => void) => () => this.ownedBy(window).forEach(act)
    const releaseAll = each((pane) => this.release(pane))
    for (const event of ['minimize', 'hide', 'restore', 'show'] as const)
      window.on(
        event,
        each((pane) => this.applyVisible(pane)),
      )
    // The page may have reported its hole before the window's new size was known here.
    window.on(
      'resize',
      each((pane) => this.applyBounds(pane)),
    )
    window.on('leaveFullScreen', () => {
      for (const { tab } of placesOf(this.ownedBy(window))) if (tab.htmlFullscreen) tab.view?.exitFullscreen()
    })
    window.on('closed', releaseAll)
    window.page.on('gone', releaseAll)
    window.page.on('navigated', ({ sameDocument }) => sameDocument || releaseAll())
  }

  private applyVisible(pane: BrowserPaneRecord) {
    const tab = activeTab(pane)
    pane.attached?.surface.setVisible(pane.visible && isOnScreen(pane.owner))
    if (isSeen({ pane, tab })) tab.onSeen?.()
  }

  private applyBounds(pane: BrowserPaneRecord) {
    const { rect, attached, owner } = pane
    if (!rect || !attached || !owner) return
    const bounds = clampRect(rect, owner.contentSize(), owner.page.zoom())
    if (sameRect(pane.appliedRect, bounds)) return
    pane.appliedRect = bounds
    attached.surface.setBounds(bounds)
    refreshViewports(pane)
  }
}
