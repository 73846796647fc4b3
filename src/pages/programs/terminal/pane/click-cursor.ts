import type { IBufferCell, Terminal } from '@xterm/xterm'
import { clickMoveSeq, type InputRegion, isRule } from '#shared/programs/input-box'
import { cellAt, type ScreenCell, screenOf } from '../support/widget-inside.ts'
import { CLICK_SLOP_PX } from './constants.ts'
import type { PaneCore } from './core.ts'

const MAX_CLICK_ARROWS = 4096
/** So far from the typed line at least stands what a shell shows at the right edge. */
const RIGHT_PROMPT_GAP = 4

const RIGHT = '\x1b[C'
const LEFT = '\x1b[D'

/** The screen around the cursor, as the rules of a click need it. */
export interface ClickScene {
  cols: number
  rows: number
  cursor: ScreenCell
  text(row: number): string
  isWrapped(row: number): boolean
  /** Whether the cell is the second half of a wide character. */
  isHalf(row: number, col: number): boolean
  /** How the cell's character is drawn; undefined for a blank. */
  ink(row: number, col: number): 'plain' | 'faint' | undefined
}

const BRIGHT_BLACK = 8

/** Dim or grey, as programs draw what they only suggest. */
function isFaint(cell: IBufferCell, typed: IBufferCell | undefined): boolean {
  const colour = cell.getFgColor()
  if (cell.isDim()) return true
  // Some themes have grey words in the typed text too.
  if (typed?.getFgColorMode() === cell.getFgColorMode() && typed.getFgColor() === colour) return false
  if (cell.isFgPalette()) return colour === BRIGHT_BLACK || (colour >= 236 && colour <= 249)
  if (!cell.isFgRGB()) return false
  const parts = [colour >> 16, (colour >> 8) & 0xff, colour & 0xff]
  const most = Math.max(...parts)
  return most >= 0x30 && most <= 0xb0 && most - Math.min(...parts) <= 0x20
}

export function sceneOf({ cols, rows, buffer: { active } }: Pick<Terminal, 'cols' | 'rows' | 'buffer'>): ClickScene {
  const lineAt = (row: number) => active.getLine(active.baseY + row)
  const isHalf = (row: number, col: number) => lineAt(row)?.getCell(col)?.getWidth() === 0
  let before = active.cursorX - 1
  while (before > 0 && !lineAt(active.cursorY)?.getCell(before)?.getChars().trim()) before--
  const typed = lineAt(active.cursorY)?.getCell(before)
  return {
    cols,
    rows,
    cursor: { col: active.cursorX, row: active.cursorY },
    text: (row) => lineAt(row)?.translateToString(true) ?? '',
    isWrapped: (row) => lineAt(row)?.isWrapped ?? false,
    isHalf,
    ink(row, col) {
      const cell = lineAt(row)?.getCell(isHalf(row, col) ? col - 1 : col)
      if (!cell?.getChars().trim()) return
      // A program that draws its own cursor shows the first letter of a hint inverse.
      const next = cell.isInverse() ? lineAt(row)?.getCell(col + cell.getWidth()) : undefined
      return isFaint(cell, typed) || next?.isDim() ? 'faint' : 'plain'
    },
  }
}

/**
 * The cell behind the typed text where a suggestion follows it, up to the end of that row's line. There the next arrow to the
 * right would take the suggestion over, and Enter run what nobody has typed.
 */
function typedEnd({ cols, rows, cursor, isWrapped, ink }: ClickScene, row: number): ScreenCell | undefined {
  let last = row
  while (last < rows - 1 && isWrapped(last + 1)) last++
  const start = cursor.row * cols + cursor.col
  let end = start
  let suggests = false
  let blanks = 0
  for (let at = start; at < (last + 1) * cols; at++) {
    if (at % cols === 0) blanks = 0
    const drawn = ink(Math.floor(at / cols), at % cols)
    if (!drawn) {
      blanks++
      continue
    }
    if (drawn === 'plain') {
      if (suggests && blanks >= RIGHT_PROMPT_GAP) break
      end = at + 1
    }
    suggests = drawn === 'faint'
    blanks = 0
  }
  return suggests ? { col: end % cols, row: Math.floor(end / cols) } : undefined
}

/** How many cells from one to the other, in reading order, begin no character: the program's cursor skips them. */
function halvesBetween({ cols, isHalf }: ClickScene, from: ScreenCell, to: ScreenCell): number {
  const end = to.row * cols + to.col
  let halves = 0
  for (let at = from.row * cols + from.col; at < end; at++) halves += Number(isHalf(Math.floor(at / cols), at % cols))
  return halves
}

/** The distance or why there is none, and for the debug record the box's first and last row and the cells of a row. */
type ClickMove = { bail?: string; delta?: number; box?: [top: number, bottom: number]; stride?: number }

/** How many characters the program's cursor has to move to get to the clicked cell. */
export function clickDistance(scene: ClickScene, { col, row }: ScreenCell): ClickMove {
  const { cols, rows, cursor, text, isWrapped } = scene
  let stride = cols
  let box: ClickMove['box']
  if (row !== cursor.row) {
    let top = cursor.row
    while (top > 0 && !isRule(text(top - 1))) top--
    let bottom = cursor.row
    while (bottom < rows - 1 && !isRule(text(bottom + 1))) bottom++
    if (top > 0 && bottom < rows - 1) {
      box = [top, bottom]
      if (row < top || row > bottom) return { bail: 'outsideBox', box }
      // Wrapped text in the box runs from its indent to the right edge.
      const indent = bottom > top ? (/^ */.exec(text(top + 1))?.[0].length ?? 0) : 0
      if (indent < cols) stride = cols - indent
    } else {
      for (let y = Math.min(row, cursor.row) + 1; y <= Math.max(row, cursor.row); y++) {
        if (!isWrapped(y)) return { bail: 'rowMismatch' }
      }
    }
  }
  const distanceTo = (place: ScreenCell): number => {
    const target = { col: Math.max(place.col, cols - stride), row: place.row }
    const cells = (target.row - cursor.row) * stride + target.col - cursor.col
    return cells < 0 ? cells + halvesBetween(scene, target, cursor) : cells - halvesBetween(scene, cursor, target)
  }
  const wanted = distanceTo({ col, row })
  const end = wanted > 0 ? typedEnd(scene, row) : undefined
  const delta = end ? Math.min(wanted, distanceTo(end)) : wanted
  const moves = delta !== 0 && Math.abs(delta) <= MAX_CLICK_ARROWS
  return { ...(!moves && { bail: 'delta' }), delta, box, stride }
}

/** Arrows that lead to a clicked cell in an agent's box. `baseY`: the buffer's line in the first row of the screen. */
export function arrowsInBox(scene: ClickScene, region: InputRegion, baseY: number, { col, row }: ScreenCell): string {
  const keys = clickMoveSeq(region, baseY + row, col)
  const last = region.rows.at(-1)
  const end = last && keys.startsWith(RIGHT) ? typedEnd(scene, last.y - baseY) : undefined
  const most = end ? clickMoveSeq(region, baseY + end.row, end.col) : keys
  return most.length < keys.length ? most : keys
}

/** The shape of a row without what it says: the log must not hold prompts. */
const masked = (text: string): string => text.trimEnd().replace(/\p{L}/gu, 'x').replace(/\p{N}/gu, '0')

/** A plain click inside an agent's input box moves the program's cursor there. */
export function moveCursorByClick(core: PaneCore, isDragging: () => boolean): void {
  const { host, page, signal, widget, input, inputBox, debug } = core
  const { term } = widget
  let press: { x: number; y: number } | undefined
  let released: { event: MouseEvent; timer: ReturnType<typeof setTimeout> } | undefined
  core.onEnd(() => clearTimeout(released?.timer))

  const move = (scene: ClickScene, cell: ScreenCell | undefined): ClickMove & { sent?: string | number } => {
    const { active } = term.buffer
    const { mouseTrackingMode } = term.modes
    const isCodex = page.pane().agent === 'codex'
    // The picture is the last program's, and the arrows would reach the next one.
    if (core.sleep.takesInput) return { bail: 'noProgram' }
    // The click belongs to the program.
    if (mouseTrackingMode !== 'none') return { bail: `mouseMode=${mouseTrackingMode}` }
    if (term.hasSelection()) return { bail: 'hasSelection' }
    if (!screenOf(term)) return { bail: 'noScreen' }
    if (active.type === 'alternate' && !isCodex) return { bail: `bufType=${active.type}` }
    if (active.viewportY !== active.baseY) return { bail: 'scrolled' }
    if (!cell) return { bail: 'size' }
    if (cell.row < 0 || cell.row >= term.rows) return { bail: 'vrowOob' }

    const region = inputBox.region()
    // Whoever edits a line asks for marked pastes, or shows a prompt. All others would take the arrows for an answer.
    if (!isCodex && !region && !term.modes.bracketedPasteMode) return { bail: 'noInputLine' }
    if (isCodex || region?.ruled) {
      const line = active.baseY + cell.row
      const isInside = isCodex || region?.rows.some(({ y }) => y === line)
      const keys = isInside && region?.agent ? arrowsInBox(scene, region, active.baseY, cell) : ''
      if (!keys) return { bail: 'outsideInputOrNoMove' }
      input.sendInput(keys)
      return { sent: keys.length / RIGHT.length }
    }

    const result = clickDistance(scene, cell)
    const { bail, delta = 0 } = result
    if (bail) return result
    input.sendInput((delta > 0 ? RIGHT : LEFT).repeat(Math.abs(delta)))
    return { sent: `${delta > 0 ? 'R' : 'L'}${Math.abs(delta)}`, ...result }
  }

  const takeClick = (event: MouseEvent): void => {
    const scene = sceneOf(term)
    const under = cellAt(term, event)
    const cell = under && { col: Math.max(0, Math.min(under.col, term.cols - 1)), row: under.row }
    const { cursor, text } = scene
    const { viewportY, baseY } = term.buffer.active
    const around = [-2, -1, 0, 1, 2].map((offset) => masked(text(cursor.row + offset)).slice(0, 40))
    debug({ ev: 'click', button: event.button, ...move(scene, cell), viewportY, baseY, cursor, ...cell, around })
  }

  const takeReleased = (): void => {
    if (!released) return
    const { event, timer } = released
    released = undefined
    clearTimeout(timer)
    if (!isDragging()) takeClick(event)
  }

  host.addEventListener(
    'mousedown',
    ({ button, detail, shiftKey, ctrlKey, altKey, metaKey, clientX, clientY }) => {
      const plain = button === 0 && detail < 2 && !shiftKey && !ctrlKey && !altKey && !metaKey
      press = plain ? { x: clientX, y: clientY } : undefined
    },
    { capture: true, signal },
  )
  addEventListener(
    'mouseup',
    (event) => {
      const from = press
      press = undefined
      if (!from || event.button !== 0 || event.detail > 1) return
      if (Math.hypot(event.clientX - from.x, event.clientY - from.y) > CLICK_SLOP_PX) return
      if (!(event.target instanceof Node) || !host.contains(event.target)) return
      // After the widget's own handling of the release.
      clearTimeout(released?.timer)
      released = { event, timer: setTimeout(takeReleased, 0) }
    },
    { capture: true, signal },
  )
  // A busy page gets waiting keys before its timers: the arrows would come in the middle of what is typed after the click.
  host.addEventListener('keydown', takeReleased, { capture: true, signal })
}
