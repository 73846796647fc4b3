import type { AppPage, DesktopWindow, Rect, WebView } from '#desktop'
import { type CdpDriver, PageLog, type RefPrefixes } from '#main/browser/automation'
import type { AuthPrompt, LoadError, PickRecord, SaveOffer } from '#shared/browser'

type LoginAnswer = (login?: { username: string; password: string }) => void

export interface BrowserTabRecord {
  readonly id: string
  /** Absent until the tab is first shown, and while it is suspended. */
  view?: WebView
  url: string
  title: string
  loading: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** When the human last looked at it. */
  lastActiveAt: number
  /** When the human last wrote into its page. */
  writtenAt?: number
  /** When he last did anything there, or led it elsewhere. */
  humanAt?: number
  /** He has done something in the present document: it may ask him before he leaves it. */
  isTouched?: boolean
  /** He has written there, and the document may hold that nowhere else. */
  hasWriting?: boolean
  /** The human has opened its page, or done something there. */
  usedByHuman?: boolean
  error?: LoadError
  /** In percent. */
  zoom: number
  find?: { active: number; total: number }
  htmlFullscreen: boolean
  favicon?: string
  /** The dotted word that was typed, for the search that follows when it is no host. */
  typed?: string
  /** The windows that its page has opened, which end with it, and whether the human has used them. */
  popups: Map<WebView, boolean>
  devTools?: Promise<WebView | undefined>
  /** The pending question for an HTTP login, and the requests that wait for it. `origin` is empty for a proxy. */
  auth?: AuthPrompt & { origin: string; waiting: LoginAnswer[]; answer: LoginAnswer }
  /** The site that was refused local addresses since the tab came to it. `open`: the human has not answered yet. */
  localWish?: { origin: string; open: boolean }
  /** Lets a question of the page go on that waits for the tab to be seen. */
  onSeen?(): void
  /** The human is asked whether he leaves the page for good. */
  leaving?: Promise<boolean>
  /** While it is suspended: gives the site back what it keeps for this tab alone. */
  siteMemory?: string
  /** When its page was lost with the browser's process, lately. */
  lostAt: number[]

  /**
   * The agent pane whose work tab this is, and when that agent last touched it. `lent`: the human has opened the page, and
   * it stays his.
   */
  agent?: { paneId: string; touchedAt: number; lent?: boolean }
  /** The tab whose page has opened this one. */
  openedBy?: string
  /** A storage of its own, in place of the pane's. Set before the tab has a page, and then for good. */
  profileId?: string
  /** The tab has been the active one of a pane that a window showed. */
  seenByHuman: boolean
  /** Made when an agent first drives the tab, and ended with its page. */
  driver?: CdpDriver
  /** A command of the driver runs. */
  driving: boolean
  /** Runs while the agent may go on at any moment. */
  awakeTimer?: NodeJS.Timeout
  /** The tab or window that this one has opened since the agent last asked. */
  spawned?: string
  /** For the agent's next answer. */
  agentNotes: string[]
  /** The log outlives the page. */
  readonly log: PageLog
  /** A saved password that the application has put into the present document. */
  secret?: string
}

/** What the human is writing would go with a page that is taken from him. */
const WRITING_MS = 3000

export const isWrittenIn = ({ writtenAt = 0 }: BrowserTabRecord): boolean => Date.now() - writtenAt < WRITING_MS

export interface BrowserPaneRecord {
  readonly paneId: string
  profileId: string
  /** Never empty. */
  tabs: BrowserTabRecord[]
  activeTabId: string
  /** The window that attached the pane last holds the lease: it alone shows the page. */
  owner?: DesktopWindow
  readonly subscribers: Set<AppPage>
  /** The hole as the owner's page reported it, and as it was last given to the view. */
  rect?: Rect
  appliedRect?: Rect
  /** The owner's page wants the view shown. */
  visible: boolean
  /** The human has the keyboard in the pane's bars: an address that he types there is meant for the tab before him. */
  barsInUse: boolean
  /** The view that lies in the owner's window now. */
  attached?: WebView
  notice?: string
  /** A window shows the pane again: its notice has its full time from now on. */
  onShown?(): void
  /** The login that the human is asked about. Its password never goes to a page of ours. */
  savePrompt?: SaveOffer & { password: string; profileId: string }
  logins?: number
  /** Newest last. */
  readonly closed: { url: string; title: string }[]

  /** A window has shown the pane, or it was made from its saved tabs: those need not be merged in any more. */
  hasSavedTabs: boolean
  agentBusy: boolean
  /** The human keeps agents out until then. */
  agentBlockedUntil: number
  helpRequest?: HelpRequest
  /** The human's next click points at an element. */
  picking: boolean
  /** Grows whenever that mode is asked for or given up. */
  pickAttempt: number
  /** Oldest first. */
  picks: PickedElement[]
  /** Of all its tabs and sign-in windows. */
  readonly refPrefixes: RefPrefixes
}

/** An agent waits for the human. */
export interface HelpRequest {
  reason: string
  until: number
  /** The tab in which the agent works. */
  tabId?: string
  agentPaneId?: string
  settle(resolved: 'human' | 'timeout' | 'closed'): void
}

export interface PickedElement {
  pick: PickRecord
  /** Where the driver found it. */
  tabId: string
  backendNodeId: number
  generation: number
}

/** A tab with its pane. */
export interface TabPlace {
  pane: BrowserPaneRecord
  tab: BrowserTabRecord
}

/** All panes that live, by their id. */
export type Panes = ReadonlyMap<string, BrowserPaneRecord>

const RUN = Math.floor(performance.timeOrigin).toString(36).slice(-4)
let lastTab = 0

export const makeTab = (url: string, title = ''): BrowserTabRecord => ({
  id: `t${RUN}-${++lastTab}`,
  url,
  title,
  loading: false,
  canGoBack: false,
  canGoForward: false,
  lastActiveAt: Date.now(),
  zoom: 100,
  htmlFullscreen: false,
  popups: new Map(),
  lostAt: [],
  seenByHuman: false,
  driving: false,
  agentNotes: [],
  log: new PageLog(),
})

/** A pane that still needs its tabs. */
export const makePane = (paneId: string, profileId: string, hasSavedTabs: boolean): BrowserPaneRecord => ({
  paneId,
  profileId,
  tabs: [],
  activeTabId: '',
  subscribers: new Set(),
  visible: true,
  barsInUse: false,
  closed: [],
  hasSavedTabs,
  agentBusy: false,
  agentBlockedUntil: 0,
  picking: false,
  pickAttempt: 0,
  picks: [],
  refPrefixes: { given: 0 },
})

export const activeTab = ({ tabs, activeTabId }: BrowserPaneRecord): BrowserTabRecord =>
  tabs.find(({ id }) => id === activeTabId) ?? tabs[0]!

/** Another tab in front would take away what the human is writing, or get it. */
export const keepsTab = (pane: BrowserPaneRecord): boolean => pane.barsInUse || isWrittenIn(activeTab(pane))

/** The human has the pane before him. */
export const isShown = ({ visible, owner }: Pick<BrowserPaneRecord, 'visible' | 'owner'>): boolean =>
  visible && !!owner?.isVisible() && !owner.isMinimized()

/** Whose cookies and saved logins the tab has. */
export const profileOf = ({ pane, tab }: TabPlace): string => tab.profileId ?? pane.profileId

/** An agent works in the tab, or did so a moment ago, and the human has done nothing there since. */
export const agentActive = ({ driving, driver, agent, awakeTimer, humanAt = 0 }: BrowserTabRecord): boolean =>
  (driving && humanAt <= (driver?.actedAt ?? 0)) ||
  (agent !== undefined && awakeTimer !== undefined && humanAt <= agent.touchedAt)

/** The human has the page before him. */
export const isSeen = ({ pane, tab }: TabPlace): boolean =>
  tab.view !== undefined && tab.view === pane.attached && isShown(pane)

/** A question of the tab stops the page that the human has before him: its own, or one that it has opened or was opened by. */
export const keepsHumanWaiting = (place: TabPlace): boolean => {
  const { pane, tab } = place
  const others = [...(isShown(pane) && pane.attached ? [pane.attached] : []), ...tab.popups.keys()]
  return isSeen(place) || others.some((view) => tab.view?.waitsWith(view))
}

/** Only such a tab may ask the human anything. */
export const humanFacing = (place: TabPlace): boolean => isSeen(place) && !agentActive(place.tab)
