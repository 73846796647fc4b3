import type { AppPage, DesktopWindow, Rect, WebView } from '#desktop'
import type { AuthPrompt, LoadError, SaveOffer } from '#shared/browser'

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
  error?: LoadError
  /** In percent. */
  zoom: number
  find?: { active: number; total: number }
  htmlFullscreen: boolean
  favicon?: string
  /** The dotted word that was typed, for the search that follows when it is no host. */
  typed?: string
  /** Its windows: sign-in pop-ups and developer tools. They end with its page. */
  popups: number
  devTools?: Promise<WebView | undefined>
  /** The pending question for an HTTP login. `origin` is empty for a proxy. */
  auth?: AuthPrompt & { origin: string; answer(login?: { username: string; password: string }): void }
  /** Lets a question of the page go on that waits for the tab to be seen. */
  onSeen?(): void
  /** When its page was lost with the browser's process, lately. */
  lostAt: number[]
}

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
  /** The view that lies in the owner's window now. */
  attached?: WebView
  notice?: string
  /** The login that the human is asked about. Its password never goes to a page of ours. */
  savePrompt?: SaveOffer & { password: string; profileId: string }
  logins?: number
  /** Newest last. */
  readonly closed: { url: string; title: string }[]
}

/** A tab with its pane. */
export interface TabPlace {
  pane: BrowserPaneRecord
  tab: BrowserTabRecord
}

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
  popups: 0,
  lostAt: [],
})

export const activeTab = ({ tabs, activeTabId }: BrowserPaneRecord): BrowserTabRecord =>
  tabs.find(({ id }) => id === activeTabId) ?? tabs[0]!

export const isOnScreen = (window: DesktopWindow | undefined): boolean => !!window?.isVisible() && !window.isMinimized()

/** Only such a tab may ask the human anything. */
export const humanFacing = ({ pane, tab }: TabPlace): boolean =>
  tab.view !== undefined && tab.view === pane.attached && pane.visible && isOnScreen(pane.owner)
