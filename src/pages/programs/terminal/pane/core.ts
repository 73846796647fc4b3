import type { Terminal } from '@xterm/xterm'
import type { AppSettings } from '#shared/programs/settings'
import type { ProgramEnd, Refused } from '#shared/programs/terminals'
import type { Pane } from '#shared/window/state'
import type { TerminalImages, TerminalViewport } from '../support/types.ts'
import type { Clipboard } from './clipboard.ts'
import type { Fitting } from './fitting.ts'
import type { Input } from './input.ts'
import type { InputBox } from './input-box.ts'
import type { Output } from './output.ts'
import type { Process } from './process.ts'
import type { Renderer } from './renderer.ts'
import type { Search } from './search.ts'
import type { Sleep } from './sleep.ts'
import type { Starting } from './starting.ts'

/** What the component draws over the terminal. It changes a few times in a process's life, never with its output. */
export interface PaneView {
  /** Null while a program runs, starts or sleeps. */
  ended: ProgramEnd | null
  /** When the start overlay appeared. */
  startingAt: number | null
  /** Size of the long conversation that is being loaded, in MB; 0: none. */
  bigChatMb: number
  /** What is typed waits for a program: its preview, and what becomes of the pane. `isDraft`: nothing of it is sent. */
  sleep: { state: 'asleep' | 'waking' | 'restarting' | 'starting' | 'asking'; preview: string; isDraft?: true } | null
  /** Input typed into a pane whose program has ended. */
  heldPreview: string
  /** Told here, because the program would draw over it in the terminal. */
  refused: readonly Refused[]
  /** How often the search was asked for since it opened; 0 while it is closed. */
  finding: number
}

export const QUIET_VIEW: PaneView = {
  ended: null,
  startingAt: null,
  bigChatMb: 0,
  sleep: null,
  heldPreview: '',
  refused: [],
  finding: 0,
}

/** The component around the terminal, as it stands at the moment of each call. */
export interface PanePage {
  pane(): Pane
  workspaceId(): string
  /** The pane's working folder. */
  cwd(): string
  settings(): AppSettings
  onFocus(): void
  show(change: Partial<PaneView>): void
}

export interface Size {
  cols: number
  rows: number
}

/** The widget with what is built around it. */
export interface Widget {
  term: Terminal
  /** The grid that fills the host; may fail or answer nothing for a host without a size. */
  proposeSize(): Size | undefined
  viewport: TerminalViewport
  images: TerminalImages
  dispose(): void
}

export interface PaneState {
  disposed: boolean
  /** The screen is still being built; output waits for its end. */
  replaying: boolean
  /** The screen of a live program is being written at the size it was drawn for; a fit follows. */
  restoring: boolean
  /** The program has ended and the terminal says so. */
  exited: boolean
  sleeping: boolean
  /** The pane's workspace is on screen. */
  shown: boolean
  /** The screen shows output of the program that runs now. */
  liveFrame: boolean
  /** The grid that the process was last told; 0 before it was told any. */
  cols: number
  rows: number
  /** Of typed input, on the page's monotonic clock. */
  lastInputAt: number
}

/** One terminal with its parts, which reach each other through this record. */
export interface PaneCore {
  readonly paneId: string
  readonly host: HTMLElement
  readonly widget: Widget
  readonly page: PanePage
  readonly state: PaneState
  /** Ends every listener of the page's elements. */
  readonly signal: AbortSignal
  /** Runs when the view goes, in the order given. */
  onEnd(end: () => void): void
  debug(record: { ev: string } & Record<string, unknown>): void

  readonly renderer: Renderer
  readonly fitting: Fitting
  readonly starting: Starting
  readonly output: Output
  readonly inputBox: InputBox
  readonly input: Input
  readonly clipboard: Clipboard
  readonly search: Search
  readonly sleep: Sleep
  readonly process: Process
}
