// Foreign web pages inside the application. They never share a process or a storage with the application's own pages.
import type { Unsubscribe } from '#shared/base'
import type { Session } from './protocol/devtools.ts'
import type { DesktopWindow, KeyPress, Rect } from './types.ts'

export interface WebHost {
  /**
   * A storage of cookies, site data and caches that lasts. It costs nothing until its first view, and nothing again
   * soon after its last. `name` becomes a folder's name; the rules of the first call for it hold.
   */
  partition(name: string, rules: PartitionRules): Partition
  /** Changed rules hold for the next request of any page already, not only for its next document. */
  applyRules(): Promise<void>
  /** The partitions that lie on the disk. */
  stored(): Promise<{ name: string; usedAt: number }[]>
  /** A page of somebody else's program: see `SealedRules`. */
  sealedView(rules: SealedRules): WebView
  /** A window that shows only this view; each ends with the other. It is none of `windows.list()` and has no bridge. */
  openWindow(view: WebView, options: WebWindowOptions): DesktopWindow
  /** Writes the cookies of all partitions and ends their views. */
  close(): Promise<void>
}

export interface WebWindowOptions {
  title: string
  /** The page's own address and title do not take its place. */
  keepsTitle?: true
  width: number
  height: number
  least?: { width: number; height: number }
  /** Until the page paints. */
  backgroundColor?: string
  /** The window in whose middle the new one opens. */
  over?: DesktopWindow
  /** Appears without taking the focus. */
  inactive?: boolean
  /** Asked when the human closes the window, and the web page would ask him to stay. */
  mayLeave?(): Promise<boolean>
}

/** A way to other machines than the direct one, such as the user's proxy. */
export interface WayOut {
  /** A socket; nothing when the direct way is to be taken. */
  connect(host: string, port: number): Promise<{ destroy(): unknown } | undefined>
  /**
   * Hosts that never need it, as browsers write exceptions from a proxy: "*" for all, "http://*" for all of a scheme, a
   * name, ".name" for all below it, "name:port", a net such as "10.0.0.0/8".
   */
  directHosts(): Promise<readonly string[]>
}

/** Asked anew each time, so that changed settings apply at once. */
export interface PartitionRules {
  /** How the engine introduces itself to sites. */
  identity(engine: { userAgent: string; version: string }): Identity
  /** Ports of this machine that no page may reach, however it writes the address, and by no redirect. */
  blockedPorts(): readonly number[]
  wayOut?: WayOut
  /** Origins of public sites that may reach this machine and its network. Local pages always may. */
  localAccess?(): readonly string[]
  /**
   * Asked for documents, for local files, and for all that a local page loads. `type` is in lower case: "image",
   * "script" …, "mainFrame" or "subFrame" for a document. `initiator` is the address of the view's page.
   */
  allowsRequest(request: { url: string; type: string; initiator: string }): boolean
  /** A content security policy for local pages: it alone holds their sockets, which are no requests. */
  localPolicy?: string
  /** Run in every frame before the page's own scripts. */
  scripts: readonly WebScript[]
}

/**
 * Nothing but `answer` feeds the page. It has no way to any network, permission, download, dialog or other window; what
 * it stores is its own and gone with it. Only the first document is loaded, and the page cannot leave it. One that
 * floods us with messages counts as crashed.
 */
export interface SealedRules {
  /** Made up, and never looked up: the page's own. Requests for any other fail. */
  origin: string
  answer(request: { method: string; path: string }): Promise<SealedAnswer>
  scripts: readonly WebScript[]
}

export interface SealedAnswer {
  status: number
  headers: Record<string, string>
  body: Uint8Array
}

export interface Identity {
  userAgent: string
  acceptLanguage: string
  brands: { brand: string; version: string }[]
  /** "Windows", "macOS", "Linux" */
  platform: string
}

export interface WebScript {
  source: string
  /**
   * With a name it runs in an isolated world, which the page's scripts cannot see. There the global `yeltoPost(text)`
   * raises the view's `message` event.
   */
  world?: string
}

export interface Partition {
  /** The view exists at once and takes calls; it is unseen until it is shown or woken. */
  createView(handlers: ViewHandlers): WebView
  /** As the host's, for this one. */
  applyRules(): Promise<void>
  /** HTTP and code caches, cache storage and service workers. Logins stay, and so do open views. */
  clearCaches(): Promise<void>
  /** Of one that nobody uses: what the browser can load again. What sites keep for their work without a network stays. */
  trimCaches(): Promise<void>
  /** Ends its views and deletes all that it holds. */
  erase(options: { keepFolder: boolean }): Promise<void>
}

/** What a page may start, and only the view's owner can decide. */
export interface ViewHandlers {
  /** The window is refused unless `accept` is called before this returns. */
  windowOpen(request: WindowOpenRequest): void
  /** Answers the path to save to; nothing cancels. */
  download(download: Download): Promise<string | undefined> | string | undefined
  /** Nothing shows the server's refusal. `signal`: the request is gone. */
  login(challenge: LoginChallenge, signal: AbortSignal): Promise<{ username: string; password: string } | undefined>
  /** The page stands still until the answer. `signal`: the question was settled otherwise. */
  dialog(question: WebQuestion, signal: AbortSignal): Promise<{ accept: boolean; promptText?: string }>
}

export interface WindowOpenRequest {
  url: string
  disposition: 'foreground-tab' | 'background-tab' | 'new-window'
  /** The human has just pressed something that may have led to it. */
  asked?: boolean
  /** What a pop-up asked for. */
  size?: { width: number; height: number }
  /** Makes the new page a view. It loads by itself, with its opener, referrer and form body. */
  accept(handlers: ViewHandlers): WebView
}

export interface Download {
  url: string
  /** As the site suggests it. */
  name: string
  /** The human has just pressed something that may have led to it. */
  asked: boolean
  /**
   * Where the file lies: in the user's downloads when it could not be put where the owner said. "unsaved" when it has
   * come, but could not be put there either.
   */
  done: Promise<{ path: string } | 'interrupted' | 'cancelled' | 'unsaved'>
}

export interface LoginChallenge {
  /** Of the request. */
  url: string
  host: string
  realm: string
  isProxy: boolean
}

export interface WebQuestion {
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  /** Of the frame that asks. */
  url: string
  message: string
  defaultPrompt?: string
  /** The human has just pressed something that may have led to it. Else he may be typing. */
  asked?: boolean
}

/** One document of one frame, in one world. Calls reject once the document is gone. */
export interface WebFrame {
  readonly isMain: boolean
  /** As the engine knows it; "null" for an opaque one. */
  readonly origin: string
  /** Answers the value, awaited and copied. */
  evaluate(expression: string, options?: { gesture: boolean }): Promise<unknown>
}

/**
 * The page's DevTools, for programs that drive it. It is apart from the connection of picture, input and requests, so
 * that closing it leaves those as they are. Pending calls reject when the page has gone.
 */
export interface PageProtocol extends Session {
  /** Of a frame or worker that was attached through this one. */
  child(sessionId: string): Session
  /** To be called when a frame or worker has gone; its pending calls reject. */
  dropChild(sessionId: string): void
  close(): void
}

/** A web page with its history. Calls on a closed view do nothing. */
export interface WebView {
  readonly surface: WebSurface
  /** Failures come as `loadFailed`. */
  load(url: string): void
  /** Runs the script before those of the next document, and of no other. */
  runFirst(script: string): void
  /** Loads the answer to a form that is posted there. */
  post(url: string, form: Readonly<Record<string, string>>): void
  reload(options?: { ignoreCache: boolean }): void
  stop(): void
  goBack(): void
  goForward(): void
  /** Ends the page without asking it. */
  close(): void
  /** Whether the page would ask before it is left, for what the user has done there. True also for one that hangs. */
  asksToStay(): Promise<boolean>
  /** The document is the answer to a form: `reload` sends that once more. */
  isPosted(): boolean
  /** The site has been asked for another document, and the page answers nothing until that has come. */
  isLeaving(): boolean

  /** Empty before the first page; for a failed load the address that failed. */
  url(): string
  canGoBack(): boolean
  canGoForward(): boolean
  isClosed(): boolean
  /** One has opened the other and they may reach each other's scripts: while one asks something, both may stand still. */
  waitsWith(other: WebView): boolean
  isAudible(): boolean
  setMuted(muted: boolean): void
  /** A factor. The partition remembers it for each site. */
  zoom(): number
  setZoom(factor: number): void
  /** An unseen page is throttled as a background tab is, unless it is kept awake. */
  keepAwake(awake: boolean): void
  exitFullscreen(): void

  /** The main frame's present document in an isolated world. */
  mainFrame(world: string): WebFrame | undefined
  /** The same for the frames inside the page, also those of other sites. */
  innerFrames(world: string): WebFrame[]
  /** With the partition's cookies and filter. Rejects on a network failure; `body` is absent above `maxBytes`. */
  fetch(url: string, options: { maxBytes: number }): Promise<{ status: number; type: string; body?: Uint8Array }>
  printToPdf(): Promise<Uint8Array>
  openProtocol(): Promise<PageProtocol>
  /** The developer tools of this page, as one more view that is closed with it. */
  openDevTools(handlers: ViewHandlers): Promise<WebView>

  on<E extends keyof WebViewEvents>(event: E, listener: (...args: WebViewEvents[E]) => void): Unsubscribe
}

/** Events about the main frame, unless one says otherwise. */
export interface WebViewEvents {
  title: [title: string]
  /** Empty for a page without one. */
  icon: [url: string]
  loadStart: []
  loadStop: []
  /** Towards another document. */
  navigationStart: [url: string]
  /**
   * `url`, `canGoBack` and `canGoForward` are up to date. The page of a failed load raises only `loadFailed`.
   * `overtaken`: a newer load was on its way already when this document came.
   */
  navigated: [details: { sameDocument: boolean; overtaken?: boolean }]
  /** The engine's network error: −3 aborted, −105 name not resolved … */
  loadFailed: [details: { code: number; description: string; url: string }]
  /** The page's process ended; `reload` or `load` brings it back. */
  crashed: []
  /** Of any frame. */
  console: [details: { level: 'debug' | 'info' | 'warning' | 'error'; text: string; source: string; line: number }]
  fullscreen: [on: boolean]
  /** The page, or a frame in it, wants to be printed. */
  print: [isMain: boolean]
  audible: [audible: boolean]
  zoom: [factor: number]
  /** The page of a public site wanted to reach this machine or its network, and was refused. */
  localRefused: [origin: string]
  /** A frame wanted an address of another application (mailto:, tg: …). It was not opened. */
  external: [url: string, asked: boolean]
  /** From the script of an isolated world, in any frame. */
  message: [world: string, text: string, frame: WebFrame]
  /** "page": it closed itself. "lost": the partition's process died; a new view starts it again. */
  closed: [by: 'owner' | 'page' | 'lost']
}

/** How a view is seen and used by the human: its picture lies over the page of one window. */
export interface WebSurface {
  /** Takes it out of the window that had it. */
  mount(window: DesktopWindow): void
  unmount(): void
  /** In window pixels; also the size of the web page. */
  setBounds(bounds: Rect): void
  /** A hidden view sends no pictures. */
  setVisible(visible: boolean): void
  /** Another size for the web page while no window shows it; without one that of the bounds again. */
  emulate(screen?: { width: number; height: number; mobile?: boolean }): void
  /** Gives it the keyboard within its window; `blur` gives that back to the window's own page. */
  focus(): void
  blur(): void
  /** JPEG bytes; nothing when there is no picture. */
  capture(): Promise<Uint8Array | undefined>
  /** PNG bytes, taken anew. */
  captureSharp(): Promise<Uint8Array>

  /** Ignores letter case; `next` goes on from the present match. Results come as `found`. */
  find(text: string, options: { forward: boolean; next: boolean }): void
  stopFind(options: { keepSelection: boolean }): void
  /** With the system's clipboard. */
  edit(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'): void
  /** To be awaited before another than the human acts in the page: only what he copies reaches the system's clipboard. */
  keepCopies(): Promise<void>
  /**
   * Until the function that it returns is called, files that the page asks for are given by the caller, and the human
   * is not asked. The newest caller counts.
   */
  takeFileChoices(take: (give: (paths: readonly string[]) => Promise<void>) => unknown): () => void
  /** The image of the last `contextMenu`. Rejects when it does not get onto the clipboard. */
  copyImage(): Promise<void>
  /** Shows the element of the last `contextMenu` in this page's developer tools. */
  inspect(tools: WebView): void
  /** A menu at a point of the view. Answers the index of the chosen item. */
  showMenu(items: readonly WebMenuItem[], at: { x: number; y: number }): Promise<number | undefined>

  on<E extends keyof WebSurfaceEvents>(event: E, listener: (...args: WebSurfaceEvents[E]) => void): Unsubscribe
}

export type WebMenuItem = { label: string; enabled: boolean } | 'separator'

export interface WebSurfaceEvents {
  /** Before the page sees it; `withhold` keeps it from the page. The window's own page never sees it. */
  key: [key: KeyPress & { type: 'down' | 'up' }, withhold: () => void]
  /** A press or release of a button, or a press of a key, goes to the page. `writes`: the key is a letter of a text. */
  gesture: [writes: boolean]
  focus: []
  blur: []
  /** Ctrl with the wheel, or a pinch. */
  zoomRequest: [direction: 'in' | 'out']
  /** A right click that the page did not take for itself. */
  contextMenu: [hit: WebHit]
  /** `active` counts from 1, and is 0 without a match. */
  found: [result: { active: number; total: number }]
}

export interface WebHit {
  x: number
  y: number
  linkURL: string
  srcURL: string
  mediaType: 'image' | 'video' | 'audio' | 'none'
  selectionText: string
  isEditable: boolean
  editFlags: Partial<Record<'canUndo' | 'canRedo' | 'canCut' | 'canCopy' | 'canPaste' | 'canSelectAll', boolean>>
}
