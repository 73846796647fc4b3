import type { IBufferRange, Terminal } from '@xterm/xterm'

/** Characters of some rows with their cells: four lists of one length, an entry for each text unit. */
export interface CellStrip {
  chars: string[]
  /** Buffer lines. */
  ys: number[]
  /** Columns. */
  xs: number[]
  /** Cell widths: 1 or 2. */
  ws: number[]
}

/** First and last line of a line that the terminal wrapped. */
export interface RowGroup {
  from: number
  to: number
}

/** A longer line is no sentence with a link in it. */
const MAX_WRAPPED = 16
/** Bars at the side of a box that agents draw. */
const BOX_BARS = '│┃║'

const isBlank = (char: string): boolean => char.trim() === ''

export function groupAt(term: Terminal, line: number, maxSteps = MAX_WRAPPED): RowGroup {
  const buffer = term.buffer.active
  const continues = (y: number): boolean => buffer.getLine(y)?.isWrapped === true
  let from = line
  while (from > 0 && line - from < maxSteps && continues(from)) from--
  let to = line
  while (to - line < maxSteps && continues(to + 1)) to++
  return { from, to }
}

/** Agents that break a long path themselves indent what follows, with or without the bar of a box. */
export function startsIndented(term: Terminal, line: number): boolean {
  const row = term.buffer.active.getLine(line)
  const charAt = (x: number): string => row?.getCell(x)?.getChars() ?? ''
  return isBlank(charAt(0)) || (BOX_BARS.includes(charAt(0)) && isBlank(charAt(1)))
}

/** Stops at the end of the buffer. */
export function readRows(term: Terminal, from: number, to: number): CellStrip {
  const strip: CellStrip = { chars: [], ys: [], xs: [], ws: [] }
  const buffer = term.buffer.active
  const scratch = buffer.getNullCell()
  for (let y = from; y <= to; y++) {
    const line = buffer.getLine(y)
    if (!line) break
    for (let x = 0; x < line.length; x++) {
      const cell = line.getCell(x, scratch)
      const width = cell?.getWidth() ?? 1
      // The right half of a wide character.
      if (width === 0) continue
      for (const unit of (cell?.getChars() || ' ').split('')) {
        strip.chars.push(unit)
        strip.ys.push(y)
        strip.xs.push(x)
        strip.ws.push(width)
      }
    }
  }
  return strip
}

const sliceStrip = ({ chars, ys, xs, ws }: CellStrip, from: number, to: number): CellStrip => ({
  chars: chars.slice(from, to),
  ys: ys.slice(from, to),
  xs: xs.slice(from, to),
  ws: ws.slice(from, to),
})

/** Without the blanks and bars at its start, or the blanks at its end. */
export function trimStrip(strip: CellStrip, { start = false, end = false }): CellStrip {
  const { chars } = strip
  let from = 0
  let to = chars.length
  if (start) while (from < to && (isBlank(chars[from]!) || BOX_BARS.includes(chars[from]!))) from++
  if (end) while (to > from && isBlank(chars[to - 1]!)) to--
  return sliceStrip(strip, from, to)
}

/** The text that a link shows, for the widget's own kind of range: cells from 1, the end inclusive. */
export function visibleRangeText(term: Terminal, { start, end }: IBufferRange): string {
  const lines: string[] = []
  for (let y = start.y; y <= end.y; y++) {
    const line = term.buffer.active.getLine(y - 1)
    if (!line) return ''
    lines.push(line.translateToString(false, y === start.y ? start.x - 1 : 0, y === end.y ? end.x : line.length))
  }
  return lines.join('')
}
