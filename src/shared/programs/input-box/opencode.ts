import { OPENCODE_BOX_RE, OPENCODE_PLACEHOLDER_RE, textEnd } from './marks.ts'
import { regionOf, withUnits } from './region.ts'
import type { GridView, InputRegion, RegionRow } from './types.ts'

const BOX_BOTTOM_RE = /^\s*╹▀/
/** Inside the frame: an empty row above the text, an empty one and the model's name below it. */
const ROWS_ABOVE = 1
const ROWS_BELOW = 2
/** The box leaves so many columns free at the right. */
const RIGHT_MARGIN = 6

/** OpenCode draws its input between a heavy bar at the left and an edge below. */
export function detectOpencodeComposer(grid: GridView): InputRegion | undefined {
  const { cols, cursorX, cursorY, firstY, lastY } = grid
  const textOf = (y: number): string => grid.line(y)?.text ?? ''
  const isBox = (y: number): boolean => y >= firstY && y <= lastY && OPENCODE_BOX_RE.test(textOf(y))
  if (!isBox(cursorY)) return
  let top = cursorY
  while (isBox(top - 1)) top--
  let bottom = cursorY
  while (isBox(bottom + 1)) bottom++
  if (!BOX_BOTTOM_RE.test(textOf(bottom + 1))) return
  const first = top + ROWS_ABOVE
  const last = bottom - ROWS_BELOW
  if (cursorY < first || cursorY > last) return

  const start = textOf(cursorY).indexOf('┃') + 3
  const rows: RegionRow[] = []
  for (let y = first; y <= last; y++) {
    const text = textOf(y)
    if (first === last && OPENCODE_PLACEHOLDER_RE.test(text.slice(start))) {
      rows.push({ y, start, end: start })
      break
    }
    const end = Math.max(start, textEnd(text), y === cursorY ? cursorX : 0)
    const breaks = y < last && textEnd(text) < cols - RIGHT_MARGIN
    rows.push(withUnits({ y, start, end, ...(breaks && { separator: '\n' as const }) }, grid.line(y) ?? {}))
  }
  return regionOf(rows, grid, true)
}
