import type { IBufferRange, ITheme, Terminal } from '@xterm/xterm'
import type { Yelto } from '#bridge'

export interface Ended {
  dispose(): void
}

// ── The input box of an agent program, found on the screen ──

export interface GridCell {
  chars: string
  /** 0 for the right half of a wide character. */
  width: number
}

export interface GridLine {
  /** The whole line, blanks at its end included; one character a column. */
  text: string
  /** Continues the line above. */
  isWrapped: boolean
  /** By column; always for Codex, else where some characters are wide. */
  cells?: GridCell[]
}

/** The screen as the detectors read it. Lines are those of the widget's buffer. */
export interface GridView {
  cols: number
  /** The harness that runs in the pane, else the pane's kind. */
  agent: string
  cursorX: number
  cursorY: number
  firstY: number
  lastY: number
  line(y: number): GridLine | undefined
}

export interface RegionRow {
  y: number
  /** Columns; the text runs up to but excluding `end`. */
  start: number
  end: number
  /** The characters of each cell, where cells may be wide. */
  units?: string[]
  /** For each column from `start` to `end` inclusive: its index in `units`. */
  offsets?: number[]
  /** The typed text breaks after this row. */
  separator?: '\n'
}

export interface InputRegion {
  rows: RegionRow[]
  /** Characters of the typed text, line breaks included. */
  total: number
  /** Where in that text the program's cursor stands. */
  cursorIdx: number
  /** An agent's own box, not a shell's prompt line. */
  agent: boolean
}

export interface InputDragOptions {
  sourcePaneId: string
  text: string
  x: number
  y: number
  canDrop(paneId: string): boolean
  onDrop(paneId: string, copy: boolean): void
  onEnd?(): void
}

// ── Links ──

export interface LinkContext {
  paneId: string
  workspaceId: string
  /** The pane's working folder at this moment. */
  cwd(): string
}

export interface OpenLinkContext {
  paneId?: string
  workspaceId?: string
  /** Opens where the setting doesn't say. */
  invert?: boolean
  background?: boolean
}

export interface DocWatcher extends Ended {
  feed(output: string): void
}

// ── Display ──

export interface WebglController extends Ended {
  setVisible(visible: boolean): void
  /** The terminal owns a GPU context now. */
  active(): boolean
}

/** Writes and resizes that leave the user's scroll position alone. */
export interface TerminalViewport extends Ended {
  write(data: string, done?: () => void): void
  fit(resize: () => void): void
}

export type ImageHit = { blob: Blob } | { canvas: HTMLCanvasElement }

export interface TerminalImages extends Ended {
  imageAt(clientX: number, clientY: number): ImageHit | undefined
}

/** What a terminal pane uses around its widget. */
export interface PaneSupport {
  registerTerminalLinks(term: Terminal, host: HTMLElement, api: Yelto, context: LinkContext): Ended
  createDocWatcher(cwd: () => string, enabled: boolean): DocWatcher
  openLink(url: string, context: OpenLinkContext): void
  /** The host that a link leads to, when its visible text names another one. */
  oscLinkMismatch(visibleText: string, uri: string): string | undefined
  visibleRangeText(term: Terminal, range: IBufferRange): string

  detectInputRegion(grid: GridView): InputRegion | undefined
  indexAt(region: InputRegion, y: number, x: number): number
  /** Keys that lead the program's cursor to a cell; empty when none do. */
  clickMoveSeq(region: InputRegion, y: number, x: number): string
  /** Keys that erase a part of the typed text; empty when none do. */
  eraseSeq(region: InputRegion, from: number, to: number): string
  regionText(region: InputRegion, grid: GridView, from: number, to: number): string
  /** The whole text as one line. */
  regionJoinedText(region: InputRegion, grid: GridView): string
  /** Returns the function that cancels the drag. */
  startInputDrag(options: InputDragOptions): () => void
  trackTerminalMouseEncoding(term: Terminal): Ended & { readonly sgr: boolean }

  /** Returns the function that unpins. */
  pinTerminalDpr(term: Terminal): () => void
  terminalTheme(themeId: string, seeThrough: boolean, agent: string): ITheme
  createWebglController(term: Terminal, visible: boolean): WebglController
  terminalViewport(term: Terminal, host: HTMLElement): TerminalViewport
  guardCodexColorQueries(term: Terminal, enabled: boolean): Ended
  guardSelectionRedraw(term: Terminal): boolean

  installTerminalImages(term: Terminal, answersAsIterm: () => boolean): TerminalImages
  terminalImageUrl(hit: ImageHit): Promise<string>
  openImageLightbox(path: string, api: Yelto, source?: string): void
}
