// xterm.js asks for every character whether it wraps, joins, is inserted, replaced or part of a link: a third of its
// time in a flood. For most runs of text all the answers are no, and known beforehand.

/** Numbers in a line's data for one cell: content, foreground, background. */
const CELL_SIZE = 3
/** In a cell's content, above the code point. */
const ONE_COLUMN = 1 << 22
/** In the background: the cell has a link, or an underline with a style or colour. */
const HAS_EXTENDED = 0x10000000
/** What the parser remembers of a character one column wide, for a combining one that may follow. */
const AFTER_ONE_COLUMN = 1 << 1

interface Line {
  _data: Uint32Array
  getWidth(column: number): number
}

/** The inside of xterm.js. A new version may change it; the test of this file then fails. */
interface InputHandler {
  print(codes: Uint32Array, start: number, end: number): void
  _activeBuffer: { x: number; y: number; ybase: number; lines: { get(line: number): Line } }
  _bufferService: { cols: number }
  _charsetService: { charset: unknown }
  _coreService: { modes: { insertMode: boolean } }
  _curAttrData: { fg: number; bg: number }
  _dirtyRowTracker: { markDirty(row: number): void }
  _optionsService: { rawOptions: { screenReaderMode: boolean } }
  _parser: { precedingJoinState: number }
  _unicodeService: { wcwidth(code: number): number }
}

/** False when the run needs the terminal's own way, which overwrites what was written of it here. */
function printPlain(handler: InputHandler, codes: Uint32Array, start: number, end: number): boolean {
  const buffer = handler._activeBuffer
  const { fg, bg } = handler._curAttrData
  const { cols } = handler._bufferService
  const after = buffer.x + end - start
  if (start === end || after > cols || bg & HAS_EXTENDED) return false
  if (handler._charsetService.charset || handler._coreService.modes.insertMode) return false
  if (handler._optionsService.rawOptions.screenReaderMode) return false
  const line = buffer.lines.get(buffer.ybase + buffer.y)
  const cutsWide = (buffer.x > 0 && line.getWidth(buffer.x - 1) === 2) || (after < cols && line.getWidth(after) === 0)
  if (cutsWide) return false

  const cells = line._data
  for (let at = start, cell = buffer.x * CELL_SIZE; at < end; at++, cell += CELL_SIZE) {
    const code = codes[at]!
    if ((code < 0x20 || code > 0x7e) && handler._unicodeService.wcwidth(code) !== 1) return false
    cells[cell] = code | ONE_COLUMN
    cells[cell + 1] = fg
    cells[cell + 2] = bg
  }
  buffer.x = after
  handler._parser.precedingJoinState = AFTER_ONE_COLUMN
  handler._dirtyRowTracker.markDirty(buffer.y)
  return true
}

/** Lets the widget or the headless emulator write runs of narrow characters straight into their line. */
export function speedUpPlainText(term: object): void {
  const handler = (term as { _core: { _inputHandler: InputHandler } })._core._inputHandler
  const print = handler.print.bind(handler)
  handler.print = (codes, start, end) => {
    if (!printPlain(handler, codes, start, end)) print(codes, start, end)
  }
}
