// xterm.js does whatever a sequence asks for, however long that takes, and output is anybody's text: a file that was
// printed, a log from a server. These limits hold for the mirror and the widget alike, so both show the same screen.

/** UTF-16 units in one cell. The longest real ones, flags of regions, have 14; laying out thousands takes seconds. */
const CELL_LENGTH = 16
/** A whole palette in one sequence has 5,000 characters; titles and addresses have less. */
const OSC_LENGTH = 8192
/** Titles, colours and links. Pictures have limits of their own. */
const LIMITED_OSC = [0, 1, 2, 4, 8, 10, 11, 12, 104]
/** Each line of a link has a marker, and every scroll visits all markers: older links become plain text. */
const LINK_MARKERS = 1000

/** CSI sequences whose work grows with their count, and the side of the screen to which the count is cut. */
const COUNTED = {
  S: 'rows', // scroll up
  T: 'rows', // scroll down
  L: 'rows', // insert lines
  M: 'rows', // delete lines
  I: 'cols', // tab stops forward
  Z: 'cols', // tab stops back
  b: 'cols', // repeat the last character
} as const

/** What the widget and the headless emulator have in common. */
interface LimitedTerminal {
  readonly cols: number
  readonly rows: number
  readonly parser: { registerOscHandler(code: number, handler: (data: string) => boolean): unknown }
}

interface Marker {
  dispose(): void
  onDispose(listener: () => void): unknown
}

interface Line {
  isWrapped: boolean
  getTrimmedLength(): number
  getWidth(column: number): number
  getString(column: number): string
  addCodepointToCell(column: number, codePoint: number, width: number): void
}

interface Params {
  params: Int32Array
}

/** The inside of xterm.js. A new version may change it; the tests of this file then fail. */
interface Core {
  buffer: { x: number; y: number; ybase: number; markers: Marker[]; lines: { get(line: number): Line | undefined } }
  /** Unlike the public one, it gives the very parameters that the built-in handler reads next. */
  registerCsiHandler(id: { prefix?: string; final: string }, handler: (given: Params) => boolean): void
  _inputHandler: { eraseInLine(given: Params): boolean; lineFeed(): boolean; carriageReturn(): boolean }
  _oscLinkService: Record<'registerLink' | 'addLineToLink', (...args: unknown[]) => unknown>
}

/** Bounds what one escape sequence or one cell may cost the terminal. */
export function limitOutputCost(term: LimitedTerminal): void {
  const { _core: core } = term as unknown as { _core: Core }
  for (const [final, side] of Object.entries(COUNTED)) {
    core.registerCsiHandler({ final }, ({ params }) => {
      params[0] = Math.min(params[0]!, term[side])
      return false
    })
  }
  for (const code of LIMITED_OSC) term.parser.registerOscHandler(code, (data) => data.length > OSC_LENGTH)
  limitCells(Object.getPrototypeOf(core.buffer.lines.get(0)))
  limitLinks(core)
  mendEraseAbove(term, core)
  mendEraseAtWrap(term, core)
  mendMoveOverWrap(term, core)
}

const limitedLines = new WeakSet<Line>()

/** All lines of all terminals share the prototype; text without combining characters never comes here. */
function limitCells(prototype: Line): void {
  if (limitedLines.has(prototype)) return
  limitedLines.add(prototype)
  const add = prototype.addCodepointToCell
  prototype.addCodepointToCell = function (this: Line, column, codePoint, width) {
    if (this.getString(column).length < CELL_LENGTH) add.call(this, column, codePoint, width)
  }
}

function limitLinks(core: Core): void {
  const links = core._oscLinkService
  const kept = new Set<Marker>()
  const keep = (marker: Marker) => {
    kept.add(marker)
    marker.onDispose(() => kept.delete(marker))
    if (kept.size > LINK_MARKERS) kept.values().next().value?.dispose()
  }
  for (const name of ['registerLink', 'addLineToLink'] as const) {
    const step = links[name].bind(links)
    links[name] = (...args) => {
      const { markers } = core.buffer
      const before = markers.length
      const result = step(...args)
      if (markers.length > before) keep(markers[before]!)
      return result
    }
  }
}

/**
 * "Erase above" in the last cell of the screen makes xterm.js throw when it has no history, and it never parses again.
 * There it means the same as "erase all".
 */
function mendEraseAbove(term: LimitedTerminal, core: Core): void {
  for (const prefix of [undefined, '?']) {
    core.registerCsiHandler({ prefix, final: 'J' }, ({ params }) => {
      const { x, y } = core.buffer
      if (params[0] === 1 && x >= term.cols - 1 && y >= term.rows - 1) params[0] = 2
      return false
    })
  }
}

/**
 * Zsh gets to the next row by a blank in it, which it then erases. For xterm.js a new line begins there, and whoever copies
 * his long command would get a line break in it.
 */
function mendEraseAtWrap(term: LimitedTerminal, core: Core): void {
  core.registerCsiHandler({ final: 'K' }, (given) => {
    const { x, y, ybase, lines } = core.buffer
    const line = x === 0 && given.params[0] === 0 ? lines.get(ybase + y) : undefined
    if (!line?.isWrapped || line.getTrimmedLength() > 1) return false
    // The command has been made shorter: what comes here now is no part of it.
    if ((lines.get(ybase + y - 1)?.getTrimmedLength() ?? 0) < term.cols) return false
    core._inputHandler.eraseInLine(given)
    line.isWrapped = true
    return true
  })
}

/**
 * Bash moves its cursor to the next row of a long command by a line feed, as at the End key. For xterm.js a new line begins
 * there too. So it does behind a row that was just written up to its end.
 */
function mendMoveOverWrap(term: LimitedTerminal, core: Core): void {
  const handler = core._inputHandler
  const [feed, toStart] = [handler.lineFeed.bind(handler), handler.carriageReturn.bind(handler)]
  let wroteRow = false
  handler.carriageReturn = () => {
    if (core.buffer.x > 0) wroteRow = core.buffer.x >= term.cols
    return toStart()
  }
  handler.lineFeed = () => {
    const { x, y, ybase, lines } = core.buffer
    const below = y < term.rows - 1 ? lines.get(ybase + y + 1) : undefined
    const moves = below?.isWrapped && (x === 0 ? !wroteRow : x < term.cols)
    // A wide character that had no room leaves the last cell empty.
    const end = below?.getWidth(0) === 2 ? term.cols - 1 : term.cols
    const goesOn = moves && (lines.get(ybase + y)?.getTrimmedLength() ?? 0) >= end
    const result = feed()
    if (goesOn) below.isWrapped = true
    return result
  }
}
