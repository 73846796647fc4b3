import { codexFooter } from './marks.ts'
import { regionOf, withUnits } from './region.ts'
import { withEnd } from './row-end.ts'
import type { GridLine, GridView, InputRegion, RegionRow } from './types.ts'

const MARKER = '› '
/** The text stands behind the mark, and below it under the text. */
const TEXT_START = MARKER.length
/** Codex leaves one column free, other agents two. */
const RIGHT_MARGIN = 1

export const showsCodexMark = (text = ''): boolean => text.startsWith(MARKER)

const isBlank = (text: string): boolean => text.trim() === ''

/** In the free column, where the text goes on out of view. */
const isScrollMark = (chars: string, x: number, cols: number): boolean =>
  x >= cols - RIGHT_MARGIN && (chars === '↑' || chars === '↓')

/** Where the row's text ends, in cells. */
function contentEnd({ cells = [] }: GridLine, cols: number): number {
  const last = cells.findLastIndex(
    ({ chars, width }, x) => width > 0 && !isBlank(chars) && !isScrollMark(chars, x, cols),
  )
  return last < 0 ? 0 : last + cells[last]!.width
}

function rowOf(y: number, line: GridLine, grid: GridView): RegionRow {
  const end = Math.max(TEXT_START, contentEnd(line, grid.cols), y === grid.cursorY ? grid.cursorX : 0)
  return withUnits({ y, start: TEXT_START, end }, line)
}

function markerLine({ firstY, cursorY, line }: GridView): number | undefined {
  for (let y = cursorY; y >= firstY; y--) {
    const text = line(y)?.text ?? ''
    if (showsCodexMark(text)) return y
    if (!isBlank(text) && (!text.startsWith('  ') || codexFooter(text))) return
  }
}

/**
 * Behind a blank row of its own the input is followed by the status line, in which the user may have chosen anything: its rows
 * are known by where they stand, below all others. It may have nothing to say: then the input's last blank row ends the screen.
 */
function withoutStatusLine(rows: readonly RegionRow[], { cursorY, lastY }: GridView): readonly RegionRow[] {
  const lastText = rows.findLastIndex(({ end }) => end > TEXT_START)
  if (rows.at(-1)?.y !== lastY || rows[lastText]?.y === lastY - 1) return rows
  const blank = rows.findLastIndex(({ y, end }, at) => at < lastText && y > cursorY && end === TEXT_START)
  return blank < 0 ? rows : rows.slice(0, blank)
}

/** Codex draws its input as a block without a frame. */
export function detectCodexComposer(grid: GridView): InputRegion | undefined {
  const { cursorX, cursorY, lastY } = grid
  const top = cursorX < TEXT_START ? undefined : markerLine(grid)
  if (top === undefined) return
  const rows: RegionRow[] = []
  for (let y = top; y <= lastY; y++) {
    const line = grid.line(y)
    if (!line) break
    const belongs = isBlank(line.text) || line.text.startsWith('  ') || line.isWrapped
    if (y > top && (codexFooter(line.text) || !belongs)) break
    rows.push(rowOf(y, line, grid))
  }
  if (cursorY >= top + rows.length) return
  const typed = withoutStatusLine(rows, grid)
  const last = typed.findLastIndex(({ y, end }) => end > TEXT_START || y === cursorY)
  const used = typed.slice(0, last + 1)
  return regionOf(
    used.map((row, i) => withEnd(row, used[i + 1], grid, RIGHT_MARGIN)),
    grid,
    true,
  )
}
