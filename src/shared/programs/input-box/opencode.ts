import { OPENCODE_BOX_RE, OPENCODE_PLACEHOLDER_RE, textEnd } from './marks.ts'
import { regionOf, withUnits } from './region.ts'
import { withEnd } from './row-end.ts'
import type { GridView, InputRegion, RegionRow } from './types.ts'

const BOX_BOTTOM_RE = /^\s*╹▀+/
/** Inside the frame: an empty row above the text, an empty one and the model's name below it. */
const ROWS_ABOVE = 1
const ROWS_BELOW = 2
/** The box leaves so many of its columns free at the right. */
const RIGHT_MARGIN = 2

/** The screen up to the right end of the box: in a wide terminal a list of the session's state stands beside it. */
const cutAt = (grid: GridView, cols: number): GridView => ({
  ...grid,
  cols,
  line(y) {
    const line = grid.line(y)
    return line && { ...line, text: line.text.slice(0, cols) }
  },
})

/** OpenCode draws its input between a heavy bar at the left and an edge below. */
export function detectOpencodeComposer(grid: GridView): InputRegion | undefined {
  const { cursorX, cursorY, firstY, lastY } = grid
  const textOf = (y: number): string => grid.line(y)?.text ?? ''
  const isBox = (y: number): boolean => y >= firstY && y <= lastY && OPENCODE_BOX_RE.test(textOf(y))
  if (!isBox(cursorY)) return
  let top = cursorY
  while (isBox(top - 1)) top--
  let bottom = cursorY
  while (isBox(bottom + 1)) bottom++
  const [edge] = BOX_BOTTOM_RE.exec(textOf(bottom + 1)) ?? []
  const first = top + ROWS_ABOVE
  const last = bottom - ROWS_BELOW
  if (!edge || cursorY < first || cursorY > last) return

  const box = cutAt(grid, edge.length)
  const start = textOf(cursorY).indexOf('┃') + 3
  const rows: RegionRow[] = []
  for (let y = first; y <= last; y++) {
    const { text = '', cells } = box.line(y) ?? {}
    const isEmpty = first === last && OPENCODE_PLACEHOLDER_RE.test(text.slice(start))
    const end = isEmpty ? start : Math.max(start, textEnd(text), y === cursorY ? cursorX : 0)
    rows.push(withUnits({ y, start, end }, { cells }))
  }
  return regionOf(
    rows.map((row, i) => withEnd(row, rows[i + 1], box, RIGHT_MARGIN, true)),
    grid,
    true,
  )
}
