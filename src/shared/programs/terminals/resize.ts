/** What windowed and headless emulators have in common. */
export interface ResizableTerminal {
  readonly cols: number
  readonly rows: number
  readonly buffer: { readonly active: { readonly type: 'normal' | 'alternate' } }
  options: { windowsPty?: { backend?: 'conpty' | 'winpty'; buildNumber?: number } }
  resize(cols: number, rows: number): void
}

interface Line {
  readonly isWrapped: boolean
  getTrimmedLength(): number
  resize(cols: number, fill: unknown): void
}

/** The emulator's own buffer: the cursor in the screen, the lines above the screen, and those above the view. */
interface InnerBuffer {
  x: number
  y: number
  ybase: number
  ydisp: number
  lines: {
    readonly length: number
    /** How many it has room for. */
    maxLength: number
    get(index: number): Line | undefined
    push(line: Line): void
    pop(): void
  }
  getBlankLine(): Line
  getNullCell(): unknown
}

/**
 * The build of the pseudo-console library that the application ships; an emulator that knows it rewraps lines
 * itself on a resize, which that console leaves to it.
 */
export const CONPTY_DLL_BUILD = 22621

/** Claude Code leaves a row below its input box blank, also where its conversation fills the screen. */
const BLANK_BELOW = 1

/**
 * Resizes a terminal. The emulator moves its whole screen up by every row that narrower lines need, and down by every
 * row that wider ones give back, although there are blank rows below: here those come first, and the top line stays.
 */
export function resizeTerminal(term: ResizableTerminal, cols: number, rows: number): void {
  const screen = innerBuffer(term, 'normal')
  const keepTop = screen && holdTop(screen)
  term.resize(cols, rows)
  keepTop?.(term.rows)
  cutFullScreen(term)
}

/**
 * The emulator leaves the rows of a full-screen program as long as they were. What lies beyond the new width would stand
 * in everything that is copied or read from the screen, and beside the program's next frames once there is room again.
 *
 * While no such program runs, the emulator also leaves the room for its rows as large as it ever was. The next one would
 * get a history there, which the emulator miscounts as the terminal grows: then it fails and never parses again.
 */
function cutFullScreen(term: ResizableTerminal): void {
  const screen = innerBuffer(term, 'alt')
  if (screen?.lines.length === 0) screen.lines.maxLength = term.rows
  for (let row = 0; screen && row < screen.lines.length; row++) {
    screen.lines.get(row)?.resize(term.cols, screen.getNullCell())
  }
}

/**
 * Resizes a terminal whose program redraws its whole screen in the normal buffer after a size change. A plain resize adds
 * blank rows below the cursor when the screen grows, so a conversation that fills the screen would leave a copy of itself
 * in the history each time. With the cursor below its text the full screen grows into the history instead. One that is
 * not full must not: what it drew over would be lost.
 */
export function resizeForFullRepaint(term: ResizableTerminal, cols: number, rows: number): void {
  const screen = term.buffer.active.type === 'normal' ? innerBuffer(term, 'normal') : undefined
  const used = screen ? lastUsedLine(screen) - screen.ybase : 0
  // Where the program has ended or never started, a shell has the cursor. Nobody would draw its prompt again that a screen
  // loses which shrinks by more rows than lie above the cursor. And it redraws a typed line of several rows from as many
  // rows up as it had, so these must stay; the program itself draws no such lines.
  if (!screen || screen.y < used + 1 - rows || screen.lines.get(screen.ybase + screen.y)?.isWrapped) {
    resizeTerminal(term, cols, rows)
    return
  }
  const cursorLine = screen.lines.get(screen.ybase + screen.y)
  const column = screen.x
  const { windowsPty } = term.options
  screen.y = Math.min(used + BLANK_BELOW, term.rows - 1)
  // In the mode for the Windows console blank rows are always added below.
  term.options.windowsPty = {}
  try {
    resizeTerminal(term, cols, rows)
  } finally {
    term.options.windowsPty = windowsPty
    screen.y = clamp(findLine(screen, cursorLine) - screen.ybase, term.rows - 1)
    screen.x = clamp(column, term.cols - 1)
  }
}

const clamp = (value: number, max: number): number => Math.max(0, Math.min(value, max))

/**
 * Where a line is after a resize, or -1. The emulator keeps the first row of each line that it wraps anew. Its markers are no
 * help: they miss the rows that a full history has no room for.
 */
function findLine({ lines }: InnerBuffer, line: Line | undefined): number {
  let index = lines.length - 1
  while (index >= 0 && lines.get(index) !== line) index--
  return index
}

/** The last line with text or the cursor. */
function lastUsedLine({ lines, ybase, y }: InnerBuffer): number {
  let line = lines.length - 1
  while (line > ybase + y && lines.get(line)?.getTrimmedLength() === 0) line--
  return line
}

/** Returns what brings the top line back after the resize; nothing for a screen that is full or has no history. */
function holdTop(screen: InnerBuffer): ((rows: number) => void) | undefined {
  const { lines, ybase } = screen
  const used = lastUsedLine(screen)
  if (ybase === 0 || used === lines.length - 1) return
  // A line that begins in the history wraps anew as a whole, so the first one that begins on the screen is followed.
  let first = ybase
  // The emulator's list is a ring, and one line can fill all of it.
  while (first <= used && lines.get(first)?.isWrapped) first++
  if (first > used) return
  const held = [lines.get(first), lines.get(ybase + screen.y)]

  return (rows) => {
    const [line = -1, cursor = -1] = held.map((one) => findLine(screen, one))
    const top = Math.max(line - (first - ybase), lastUsedLine(screen) + 1 - rows)
    if (line < 0 || top < 0 || top > cursor) return
    const atBottom = screen.ydisp === screen.ybase
    const missing = top + rows - lines.length
    for (let count = missing; count < 0; count++) lines.pop()
    for (let count = 0; count < missing; count++) lines.push(screen.getBlankLine())
    // A full history has lost a line for each blank one.
    screen.ybase = lines.length - rows
    screen.y = cursor - top
    screen.ydisp = atBottom ? screen.ybase : Math.min(screen.ydisp, screen.ybase)
  }
}

type Screens = Partial<Record<'normal' | 'alt', Partial<InnerBuffer>>>

function innerBuffer(term: ResizableTerminal, which: keyof Screens): InnerBuffer | undefined {
  const inner = (term as { _core?: { buffers?: Screens } })._core?.buffers?.[which]
  const reachable =
    [inner?.x, inner?.y, inner?.ybase, inner?.ydisp].every((value) => typeof value === 'number') &&
    [inner?.getBlankLine, inner?.getNullCell, inner?.lines?.get].every((value) => typeof value === 'function')
  return reachable ? (inner as InnerBuffer) : undefined
}
