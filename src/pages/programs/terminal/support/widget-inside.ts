import type { ILink, Terminal } from '@xterm/xterm'

// Everything that terminals use of the widget beyond its public interface. A new version may change any of it:
// each function tests what it finds, and the widget's own journey fails when something is missing.

/** The box of all cells, without padding and scroll bar. */
export const screenOf = (term: Terminal): Element | null => term.element?.querySelector('.xterm-screen') ?? null

/** The element that scrolls, of the terminal inside `host`. */
export const viewportOf = (host: Element): Element | null => host.querySelector('.xterm-viewport')

export interface ScreenCell {
  col: number
  row: number
}

/** The cell under a point of the page, from 0; one outside the screen is beyond its columns or rows. */
export function cellAt(
  term: Terminal,
  { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>,
): ScreenCell | undefined {
  const box = screenOf(term)?.getBoundingClientRect()
  if (!box || box.width === 0 || box.height === 0) return
  return {
    col: Math.floor(((clientX - box.left) / box.width) * term.cols),
    row: Math.floor(((clientY - box.top) / box.height) * term.rows),
  }
}

type Inner = Readonly<Record<string, unknown>>

const isRecord = (value: unknown): value is Inner => typeof value === 'object' && value !== null

const coreOf = (term: Terminal): Inner => {
  const { _core: core } = term as unknown as Inner
  return isRecord(core) ? core : {}
}

/** What the widget asks for the pixel ratio of its window. */
export interface BrowserService {
  readonly dpr: number
  _onDprChange: { fire(ratio: number): void }
}

export function browserServiceOf(term: Terminal): BrowserService | undefined {
  const { _coreBrowserService: service } = coreOf(term)
  if (!isRecord(service) || typeof service.dpr !== 'number') return
  const { _onDprChange: event } = service
  return isRecord(event) && typeof event.fire === 'function' ? (service as unknown as BrowserService) : undefined
}

/** What watches the window's pixel ratio for the widget. Each leaves two listeners on the window unless it is ended. */
export function endRatioWatch(term: Terminal): void {
  const { _coreBrowserService: service } = coreOf(term)
  const monitor = isRecord(service) && service._screenDprMonitor
  if (isRecord(monitor) && typeof monitor.dispose === 'function') monitor.dispose()
}

type CellPlace = [column: number, line: number] | undefined

/** What draws the terminal; paused while the terminal is off screen. */
export interface RenderService {
  handleSelectionChanged(start: CellPlace, end: CellPlace, columnSelectMode: boolean): void
  readonly _isPaused: boolean
  _needsFullRefresh: boolean
  _needsSelectionRefresh: boolean
  _selectionState: { start: CellPlace; end: CellPlace; columnSelectMode: boolean }
}

export function renderServiceOf(term: Terminal): RenderService | undefined {
  const { _renderService: service } = coreOf(term)
  const fits =
    isRecord(service) &&
    typeof service.handleSelectionChanged === 'function' &&
    isRecord(service._selectionState) &&
    [service._isPaused, service._needsFullRefresh, service._needsSelectionRefresh].every((v) => typeof v === 'boolean')
  return fits ? (service as unknown as RenderService) : undefined
}

interface FoundLink {
  link: ILink
}

/** What finds the link under the pointer, and opens the one on which the button was pressed and let go. */
interface Linkifier {
  readonly _currentLink?: FoundLink
  _mouseDownLink?: FoundLink
}

export function linkifierOf(term: Terminal): Linkifier | undefined {
  const { linkifier } = coreOf(term)
  return isRecord(linkifier) && typeof linkifier._handleMouseDown === 'function' ? linkifier : undefined
}

/** What was written and is not parsed yet. */
export interface WriteBuffer {
  /** The next write is parsed at once, being the echo of a key, and not some time later. */
  _didUserInput: boolean
}

export function writeBufferOf(term: Terminal): WriteBuffer | undefined {
  const { _writeBuffer: buffer } = coreOf(term)
  return isRecord(buffer) && typeof buffer._didUserInput === 'boolean' ? (buffer as unknown as WriteBuffer) : undefined
}

/** What the widget fails on stays with it, and it would never parse again. */
export function forgetWrites(buffer: WriteBuffer): void {
  Object.assign(buffer, { _writeBuffer: [], _callbacks: [], _pendingData: 0, _bufferOffset: 0 })
}

/** The widget's work that makes the browser lay out and paint a terminal while it parses. */
export interface Drawing {
  hold(): void
  /** Does what was held back, once. */
  release(): void
}

export function drawingOf(term: Terminal): Drawing | undefined {
  const core = coreOf(term)
  const { _renderService: service, _onScroll: scrolled } = core
  const rows = isRecord(service) && service._renderDebouncer
  const held = new Set<() => void>()
  let holds = false
  /** `whole`: the arguments with which one call does for all that were held back. */
  const intercept = (owner: unknown, name: string, whole: (given: unknown[]) => unknown[] = (given) => given) => {
    const step = isRecord(owner) && owner[name]
    if (typeof step !== 'function') return false
    let last: unknown[] = []
    const run = () => step.apply(owner, last)
    return Reflect.set(owner as object, name, (...given: unknown[]) => {
      if (!holds) return step.apply(owner, given)
      last = whole(given)
      held.add(run)
    })
  }
  const fits =
    intercept(rows, 'refresh', ([, , count]) => [0, Number(count) - 1, count]) &&
    intercept(scrolled, 'fire') &&
    intercept(core, '_syncTextArea')
  if (!fits) return
  return {
    hold() {
      holds = true
    },
    release() {
      holds = false
      for (const run of held) run()
      held.clear()
    },
  }
}

/**
 * The widget builds its styles or glyphs anew for each colour that a program sets, and one sequence may set thousands.
 * From now on it does so once for all changes of a task; questions for a colour get the new one at once, as before.
 */
export function joinColorChanges(term: Terminal): void {
  const { _themeService: service } = coreOf(term)
  const event = isRecord(service) && service._onChangeColors
  if (!isRecord(event) || typeof event.fire !== 'function') return
  const fire = event.fire.bind(event)
  let planned = false
  // The argument is the same object at each change.
  Reflect.set(event, 'fire', (colors: unknown) => {
    if (planned) return
    planned = true
    queueMicrotask(() => {
      planned = false
      fire(colors)
    })
  })
}

/** The scroll event that the widget is about to get moves no text. */
export function ignoreScroll(term: Terminal): void {
  const { viewport } = coreOf(term)
  if (isRecord(viewport) && typeof viewport._ignoreNextScrollEvent === 'boolean') {
    Object.assign(viewport, { _ignoreNextScrollEvent: true })
  }
}

/** Puts the scroll bar where the text is, in the next frame. */
export function syncScrollBar(term: Terminal): void {
  const { viewport } = coreOf(term)
  if (isRecord(viewport) && typeof viewport._refresh === 'function') viewport._refresh(false)
}

/** Moves the cursor to a row of the screen without the program's doing. */
export function setCursorRow(term: Terminal, row: number): void {
  const { buffer } = coreOf(term)
  if (isRecord(buffer) && typeof buffer.y === 'number') Object.assign(buffer, { y: row })
}

/** The image whose part a cell shows. */
export function imageIdAt(term: Terminal, line: number, column: number): number | undefined {
  const { buffer } = coreOf(term) as { buffer?: { lines?: { get?(line: number): Inner | undefined } } }
  const attributes = buffer?.lines?.get?.(line)?._extendedAttrs
  const cell = isRecord(attributes) ? attributes[column] : undefined
  return isRecord(cell) && typeof cell.imageId === 'number' && cell.imageId >= 0 ? cell.imageId : undefined
}

/** The image add-on's reader of inline images. */
export interface InlineImageHandler {
  _header: { width?: string; height?: string; preserveAspectRatio?: number }
  _metrics: { mime?: string }
  _dec: { data8?: Uint8Array }
  _renderer: { dimensions?: { css: { cell: CellBox; canvas: CellBox } } }
  _dim(size: string, total: number, cell: number): number
  _resize(width: number, height: number): [number, number]
}

interface CellBox {
  width: number
  height: number
}

/** Where the image add-on keeps its images, numbered from 1. */
export interface ImageStorage {
  readonly _lastId: number
  addImage(image: HTMLCanvasElement | ImageBitmap): void
}

export function inlineImagesOf(addon: object): { handler: InlineImageHandler; storage: ImageStorage } | undefined {
  const { _handlers: handlers, _storage: storage } = addon as Inner
  const handler = handlers instanceof Map ? handlers.get('iip') : undefined
  const fits =
    isRecord(handler) &&
    typeof handler._resize === 'function' &&
    typeof handler._dim === 'function' &&
    isRecord(handler._renderer) &&
    isRecord(storage) &&
    typeof storage.addImage === 'function' &&
    typeof storage._lastId === 'number'
  return fits
    ? { handler: handler as unknown as InlineImageHandler, storage: storage as unknown as ImageStorage }
    : undefined
}

/** The class of the canvas on which the image add-on draws. */
export const IMAGE_LAYER_CLASS = 'xterm-image-layer'
