// What an agent can do with a web page, and what the owner of the page must tell the driver.

import type { WebQuestion, WebView } from '#desktop'

export type BrowserErrorCode =
  | 'bad_ref'
  | 'stale_ref'
  | 'bad_key'
  | 'bad_url'
  | 'bad_request'
  | 'eval_failed'
  | 'no_tab'
  | 'human_took_over'
  | 'human_pending'
  | 'cancelled'
  | 'closed'
  | 'not_visible'
  | 'view_hidden'
  | 'screenshot_unavailable'
  | 'timeout'
  | 'wait_timeout'
  | 'navigate_failed'
  | 'dialog_open'
  | 'pick_gone'
  | 'denied'
  | 'disabled'

/** A command that was not carried out. The message is in Russian and says what to do next. */
export class BrowserCommandError extends Error {
  readonly code: BrowserErrorCode

  constructor(code: BrowserErrorCode, message: string) {
    super(message)
    this.name = 'BrowserCommandError'
    this.code = code
  }
}

/** Whether a command may send input or take a picture now. `restore` is called when the command has ended. */
export type VisibilityGrant =
  | { ok: true; restore(): void /** The page itself must say that it is visible. */; verifyVisible?: boolean }
  | { ok: false; code: BrowserErrorCode; message: string }

/** Where the page stands after a command. */
export interface PageFacts {
  url: string
  title: string
}

export interface ActionResult extends PageFacts {
  /** The command led to another document: refs of before are gone. */
  navigated: boolean
  /** The page has closed itself, as the window of a login does at its end. */
  closed?: true
  /** What came of it that was not asked for, such as a field that shows another text. */
  remarks?: readonly string[]
}

export interface ScrollResult extends ActionResult {
  /** False at the end of the page. */
  moved: boolean
}

export interface SnapshotResult extends PageFacts {
  /**
   * One line for each element, indented by its place: `button "Отправить" e12`. `e12` is the ref that other commands
   * take; it stays the same in later snapshots while the element lives.
   */
  text: string
  /** How many lines did not fit. */
  omitted: number
}

export interface SnapshotOptions {
  /** Only what lies in this element. */
  ref?: string
  /** So many lines are left out at the beginning. */
  from?: number
}

export interface ClickOptions {
  double?: boolean
  button?: 'left' | 'right'
}

export interface TypeOptions {
  /** Key by key, for fields that watch the keys. */
  slowly?: boolean
  /** In place of what stands there; else it is added. */
  clear?: boolean
  /** Enter follows. */
  submit?: boolean
}

/** With a ref alone that element comes into view; with a direction too, it is scrolled itself. */
export interface ScrollOptions {
  ref?: string
  direction?: string
  /** Pixels. */
  amount?: number
}

/** All named conditions must hold at once; with `ms` alone the wait just takes that long. */
export interface WaitOptions {
  text?: string
  /** The text doesn't count in fields into which the driver itself has typed it. */
  beyondTyped?: boolean
  /** The element that has to go, or not be shown any more. */
  refGone?: string
  /** A part of the address; `*` stands for anything. */
  urlMatches?: string
  /** The longest wait, at most two minutes. */
  ms?: number
  /** Aborted when the answer isn't wanted any more. */
  signal?: AbortSignal
}

export interface WaitResult extends PageFacts {
  waitedMs: number
}

export interface ReplayTarget {
  role: string
  name: string
}

export const SCROLL_DIRECTIONS = ['up', 'down', 'left', 'right'] as const
export type ScrollDirection = (typeof SCROLL_DIRECTIONS)[number]

/** An element that the human pointed at, as a driver finds it again. */
export interface PickRef {
  id: string
  /** 0 when not usable. */
  backendNodeId: number
  /** -1 when not usable. */
  generation: number
  selector: string
  role: string
  name: string
  url: string
}

/** An element as the page describes it: nothing in it is cleaned or shortened yet. */
export interface RawPick {
  backendNodeId: number
  /** Of the document, as `PickRef` names it. */
  generation: number
  tag: string
  role: string
  name: string
  text: string
  value: string
  isPassword: boolean
  selector: string
  attrs: Record<string, string>
  /** From the parent upwards. */
  ancestors: string[]
  component?: string
  source?: string
  rect: { x: number; y: number; width: number; height: number }
  styles: Record<string, string>
  html: string
  url: string
  title: string
}

/** Shared by tabs between which an agent may mix up its refs: no element of one has the ref of another's. */
export interface RefPrefixes {
  given: number
}

export interface CdpDriverOptions {
  paneId: string
  tabId: string
  /** The tab's own when not given. */
  refPrefixes?: RefPrefixes
  /** The live page of the tab. */
  page(): WebView | undefined
  /** Asked before pictures and drags. */
  ensureVisible?(): Promise<VisibilityGrant> | VisibilityGrant
  /** Input takes the focus from the human: it begins when this has resolved. */
  letHumanFinish?(signal: AbortSignal): Promise<void>
  /** Asked before input. */
  prepareInput?(): Promise<VisibilityGrant> | VisibilityGrant
  /** The size at which the page is shown; nothing for an unseen one. */
  viewportHint?(): { width: number; height: number } | undefined
  /** For an unseen page; 1280 × 800 when not given. */
  screen?: { width: number; height: number; mobile: boolean }
  /** Yes when the first command starts, no when the last one has ended. */
  onBusy?(busy: boolean): void
  searchTemplate?(): string
  onPicked?(pick: RawPick): void
  onPickMode?(on: boolean): void
  pickById?(id: string): PickRef | undefined
  /** The human sees the tab now. */
  humanVisible?(): boolean
  /** When the human last did something in the page, or led it elsewhere. */
  humanAt?(): number
  /** The page holds what the human has written: no command leads it away if it asks to stay. */
  keepsWriting?(): boolean
  /** What happened without the agent's doing. Without it the driver keeps the last notes itself: `takeNotes`. */
  onNote?(text: string): void
  log?: PageLogWriter
}

/** What the driver writes into the tab's log; the rest comes from the tab's owner. */
export interface PageLogWriter {
  /** A request that failed or was refused. */
  network(failure: { method: string; url: string; status: number; error: string }): void
}

/** The answer to a dialog of the page. */
export type DialogAnswer = { accept: boolean; promptText?: string }

/**
 * The commands of one tab. A ref may also be what is written on the element, as "Удалить" or "Заказ 7 > Удалить". They
 * run one at a time, in the order of the calls, and reject with `BrowserCommandError`.
 * No result holds a password that the application has filled in.
 */
export interface BrowserCommands {
  /** Takes what the address bar takes. */
  navigate(url: string): Promise<ActionResult>
  snapshot(options?: SnapshotOptions): Promise<SnapshotResult>
  click(ref: string, options?: ClickOptions): Promise<ActionResult>
  hover(ref: string): Promise<ActionResult>
  type(ref: string, text: string, how?: TypeOptions): Promise<ActionResult>
  /** Each field: {ref, value}; the value is a text, an option's label, or yes and no. */
  fillForm(fields: readonly unknown[], submitRef?: string): Promise<ActionResult>
  /** `modifiers`: 1 Alt, 2 Ctrl, 4 Meta, 8 Shift. Also "Control+A". */
  pressKey(key: string, modifiers?: number): Promise<ActionResult>
  scroll(options: ScrollOptions): Promise<ScrollResult>
  drag(fromRef: string, toRef: string): Promise<ActionResult>
  /** Into a file field, or through the chooser that a click on the element opens. */
  upload(ref: string, paths: readonly string[]): Promise<ActionResult>
  waitFor(options: WaitOptions): Promise<WaitResult>
  evaluate(expression: string): Promise<{ value: unknown }>
  screenshot(): Promise<{ path: string; bytes: number }>
  /** The elements of the page that a saved check can act on, in the order of the page. */
  replayTargets(): Promise<ReplayTarget[]>
  /** The ref of the only element with this role and name. */
  refOf(target: ReplayTarget): Promise<string>
  /** The answer to the next dialog of the page; without one questions are refused. */
  expectDialog(answer: DialogAnswer): void
}

/** What the owner of the tab asks of its driver. None of these waits for commands, and none but `startPick` fails. */
export interface DriverControl {
  /** Keeps agents out, and ends what they have asked for. */
  takeOver(ms?: number): void
  refreshViewport(): void
  /** Stops to follow the page while nobody drives it. */
  rest(): void
  dispose(): void
  /**
   * Call it first in the view's `dialog` handler. Nothing: the question is the human's, and commands fail while it is
   * open.
   */
  answerDialog(question: WebQuestion, signal: AbortSignal): DialogAnswer | undefined
  takeNotes(): string[]
  /**
   * The application is about to put this password into the page. From then on no result shows it, and agents run no
   * script until the next document. Rejects when an agent's script has run in this document: load it anew first.
   */
  guardSecret(secret: string): Promise<void>

  readonly pickMode: boolean
  startPick(): Promise<void>
  stopPick(): Promise<void>
  /** In pixels of the page. Also comes through `onPicked`. */
  pickAt(x: number, y: number): Promise<RawPick | undefined>
  flashPick(pick: PickRef): Promise<void>
}
