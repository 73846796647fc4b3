// The windows, dialogs and services of the desktop. Nothing here says that a browser is driven.
import type { Send } from '#bridge'
import type { Unsubscribe } from '#shared/base'

export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

export type { Unsubscribe }

export interface WindowOptions {
  title: string
  width: number
  height: number
  /** Without a position the desktop chooses one. */
  x?: number
  y?: number
  minWidth?: number
  minHeight?: number
  backgroundColor: string
  /**
   * Without a frame, above all other windows on every desktop, in no task bar, and with the focus only after `focus`.
   * Where windows are not drawn by an X server it is an ordinary one.
   */
  floating?: true
}

export interface WindowHost {
  /**
   * The window exists at once; its page is loaded with `page.load`. Under an X server it stays unseen until `show` was
   * called and the page has drawn; elsewhere it is on the screen from the start.
   */
  create(options: WindowOptions): DesktopWindow
  /** In the order of their creation. */
  list(): DesktopWindow[]
  focused(): DesktopWindow | undefined
  /** The window manager alone decides how large windows are: a smaller one is no wish of the user's. */
  isTiling(): boolean
  on<E extends keyof WindowHostEvents>(event: E, listener: (...args: WindowHostEvents[E]) => void): Unsubscribe
}

export interface WindowHostEvents {
  allClosed: []
  /** Focus moved between windows, or to or from other programs. */
  focusChanged: [focused: DesktopWindow | undefined]
  /** A helper process of the browser ended. */
  helperGone: [details: Record<string, unknown>]
  /** No window can be shown any more, though none was closed. */
  lost: []
}

export interface DesktopWindow {
  readonly id: number
  readonly page: AppPage

  show(): void
  showInactive(): void
  hide(): void
  focus(): void
  /** Gives the focus back to the window that had it before, of whichever program. Only a floating window can. */
  blur(): void
  minimize(): void
  restore(): void
  maximize(): void
  unmaximize(): void
  setFullScreen(on: boolean): void
  /** Closes the window. Unlike the window's own button, it leaves the page no objection. */
  close(): void
  /** Ends it without asking. */
  destroy(): void

  setBounds(bounds: Rect): void
  /** The smallest size; with an aspect ratio the user can only resize in that proportion. */
  limitSize(width: number, height: number, aspect?: number): void
  setTitle(title: string): void
  setBackgroundColor(color: string): void
  backgroundColor(): string
  /** Asks for the user's attention without taking the focus; false when the desktop offers no such sign. */
  flash(on: boolean): boolean

  /** The window's position and size now. */
  bounds(): Rect
  /** The bounds that the window returns to from the maximised or full-screen state. */
  normalBounds(): Rect
  contentSize(): { width: number; height: number }
  /** What the desktop's title bar and borders add to the bounds; 0 until it is known. */
  decorationSize(): { width: number; height: number }
  isVisible(): boolean
  isMinimized(): boolean
  isMaximized(): boolean
  isFullScreen(): boolean
  isFocused(): boolean
  isDestroyed(): boolean

  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => void): Unsubscribe
}

export interface WindowEvents {
  /** The page has drawn for the first time; showing the window now shows no empty frame. */
  readyToShow: []
  show: []
  hide: []
  focus: []
  blur: []
  minimize: []
  maximize: []
  unmaximize: []
  restore: []
  enterFullScreen: []
  leaveFullScreen: []
  resize: []
  move: []
  /** The user closed the window; it is gone already or goes at once. */
  closed: []
}

export interface PageAddress {
  /** File below the folder of pages, or of `folder`. */
  file: string
  /** Pages from another folder than the application's own (a verified replacement). */
  folder?: string
  query?: Record<string, string>
  fragment?: string
}

/** A page of the application: it has the bridge, and never shows a foreign document. */
export interface AppPage {
  readonly id: number
  readonly window: DesktopWindow

  /** Resolves when the document has loaded, rejects when it could not. */
  load(address: PageAddress): Promise<void>
  reload(): void
  /** The present address, empty before the first load. */
  address(): string
  isDestroyed(): boolean
  isCrashed(): boolean
  /** Ends the page's process by force; the `gone` event follows. */
  end(): void

  /** The paths of files with edits that only this page has; none when it does not answer for some seconds. */
  unsavedFiles(): Promise<string[]>

  /** One event for the page. Events and answers of one page arrive in the order in which they were sent. */
  send: Send

  zoom(): number
  setZoom(factor: number): void
  toggleDeveloperTools(): void

  on<E extends keyof PageEvents>(event: E, listener: (...args: PageEvents[E]) => void): Unsubscribe
}

export interface PageEvents {
  loaded: []
  /** Code −3 is a load that another one replaced. */
  loadFailed: [details: { code: number; description: string }]
  /** The main frame starts another document; false `sameDocument` ends all that the old page had registered. */
  navigated: [details: { sameDocument: boolean }]
  /** The page wanted to leave for this address, or to open it in a new window. It stays where it is. */
  leaving: [url: string]
  /** The user closed the window, and the page objects. The window stays until it is told to close. */
  closeRefused: []
  gone: [details: { reason: 'crashed' | 'killed' | 'clean-exit'; exitCode?: number }]
  unresponsive: []
  responsive: []
  console: [details: { level: 'warning' | 'error'; text: string; source: string; line: number }]
  /** A key press before the page sees it; `withhold` keeps it from the page. */
  keyDown: [key: KeyPress, withhold: () => void]
  destroyed: []
}

export interface KeyPress {
  /** Physical key, as in KeyboardEvent.code. */
  code: string
  /** Character or name, as in KeyboardEvent.key. */
  key: string
  ctrl: boolean
  shift: boolean
  alt: boolean
  meta: boolean
  repeat: boolean
}

/** The application's side of the message channel; the desktop hands every message of an application page to it. */
export interface PageMessages {
  request(page: AppPage, channel: string, args: unknown[]): Promise<unknown>
  message(page: AppPage, channel: string, args: unknown[]): void
  /** Answered while the page waits; only asked once, at each load. */
  ask(page: AppPage, channel: string, args: unknown[]): unknown
  /** The stream of an event that may come before waiting events of other streams. */
  streamOf(channel: string, args: unknown[]): string | undefined
}

export interface Display {
  id: number
  bounds: Rect
  /** Without panels and docks. */
  workArea: Rect
  scaleFactor: number
  primary: boolean
}

export interface Displays {
  /** In the order in which the system lists them; never empty. */
  list(): Display[]
  primary(): Display
  /** The display that shares most of its area with the rectangle, else the nearest. */
  matching(rect: Rect): Display
  on(event: 'changed', listener: () => void): Unsubscribe
}

export interface MessageBox {
  type: 'info' | 'warning' | 'error' | 'question'
  title: string
  message: string
  detail?: string
  buttons: string[]
  defaultButton?: number
  /** The answer when the box is closed without a choice; the last button unless given. */
  cancelButton?: number
  /**
   * The box can't be answered by accident: the keyboard stays with the owner until the user turns to the box, no button
   * has the focus, and all wait until keys and mouse have rested.
   */
  careful?: true
  /** A careful box after another one that the user has just answered: he isn't at work in the owner, so it has the keyboard. */
  follows?: true
  /** Closes the box, as if the user had. */
  signal?: AbortSignal
}

export interface Dialogs {
  /** Resolves to the index of the chosen button. Works before any window exists. */
  message(box: MessageBox, parent?: DesktopWindow): Promise<number>
  /** A box with a field for one line: the text, or undefined when it was left. */
  prompt(message: string, text: string, parent: DesktopWindow, signal: AbortSignal): Promise<string | undefined>
  /** Asks before it answers the path of a file that exists. `careful`: the keyboard stays with the owner, as with a box. */
  saveFile(
    options: { title: string; folder: string; name: string; careful?: true },
    parent?: DesktopWindow,
  ): Promise<string | undefined>
  /** Undefined when the user cancelled. */
  openFile(
    options: { title: string; filters: { name: string; extensions: string[] }[] },
    parent?: DesktopWindow,
  ): Promise<string | undefined>
  /** A folder that exists, or one that the user creates on the way. */
  openFolder(options: { title: string }, parent?: DesktopWindow): Promise<string | undefined>
}

export interface Clipboard {
  /** Reading rejects when the program that holds the clipboard does not answer. */
  readText(): Promise<string>
  /** `html`: the same text with its formatting. */
  writeText(text: string, html?: string): Promise<void>
  /** Empty for plain text. */
  readHtml(): Promise<string>
  /** PNG bytes, or undefined when the clipboard holds no image. */
  readImage(): Promise<Uint8Array | undefined>
  /** `text`: goes with it, and whoever pastes takes the one that he can use. */
  writeImage(png: Uint8Array, text?: string): Promise<void>
}

export interface Notifications {
  supported(): boolean
  show(notice: { title: string; body: string; silent: boolean }, onClick?: () => void): void
}

export interface Power {
  on(event: 'suspend' | 'resume' | 'lock' | 'unlock', listener: () => void): Unsubscribe
}

/** A display as it stands on the screen, in its own pixels. */
export interface ScreenPicture {
  displayId: number
  width: number
  height: number
  /** Red, green and blue of each pixel, row by row. */
  pixels: Uint8Array
}

/** What all programs together show. */
export interface ScreenAccess {
  /** One picture of each display; without those that could not be taken. */
  capture(): Promise<ScreenPicture[]>
  /** Where the pointer is, in the units of the displays' bounds. */
  pointer(): Promise<{ x: number; y: number }>
}

/** Keys that are heard whichever program has the focus. */
export interface GlobalKeys {
  /**
   * Takes a key such as "CommandOrControl+Shift+4" for us alone until `release`.
   * "taken": another program has it. "unavailable": this desktop gives no program such keys.
   */
  grab(accelerator: string, onPress: () => void): Promise<{ release(): void } | 'taken' | 'unavailable'>
}

/** Seals texts with a key that the system keeps for the user. Plain calls: the key is fetched before the first one. */
export interface Keychain {
  /** False without a secret service, or with one that keeps its secrets in the clear. */
  available(): boolean
  encrypt(text: string): Uint8Array
  decrypt(sealed: Uint8Array): string
}

/** Hands things to the system's other programs. */
export interface SystemOpener {
  /** Both open with the default program; the system's error text, or empty when it opened. */
  openAddress(url: string): Promise<string>
  openPath(path: string): Promise<string>
  showInFolder(path: string): void
  /** Fails rather than deletes when the system has no trash for the path. */
  moveToTrash(path: string): Promise<void>
}

export interface DesktopOptions {
  /** The shell's own files (browser data and the like) live below this folder. */
  userData: string
  /** The folder with the built application pages. */
  pages: string
  /** The built script that creates the bridge object in each page. */
  bridgeScript: string
  /** The built program that keeps the first window out of sight while this process is still loading. */
  holdScript?: string
  messages: PageMessages
  /** The first window that is created: it opens with the program that draws the windows, which is quicker. */
  firstWindow?: Pick<WindowOptions, 'title' | 'backgroundColor'>
  /** The program that draws the windows has been started, and needs a while until it can open one. */
  onLaunch?(): void
}

/** The first process of a user-data folder holds it; a later one hands its command line over. */
export interface InstanceLock {
  release(): void
}
