import { clamp } from '#shared/base'
import { MAX_ERASE, rowLength, SHORT_MARKS } from './marks.ts'
import type { GridLine, GridView, InputRegion, RegionRow } from './types.ts'

const RIGHT = '\x1b[C'
const LEFT = '\x1b[D'
const DELETE_BACK = '\x7f'
/** A click never sends more arrows. */
const MAX_MOVE = 4096

const move = (by: number): string => (by < 0 ? LEFT : RIGHT).repeat(Math.abs(by))

/** The place in the typed text that a cell of the screen shows. */
export function indexAt({ rows, total }: Pick<InputRegion, 'rows' | 'total'>, y: number, x: number): number {
  let index = 0
  for (const row of rows) {
    if (y < row.y) return index
    if (y === row.y) {
      const column = clamp(x - row.start, 0, row.end - row.start)
      return index + (row.offsets?.[column] ?? column)
    }
    index += rowLength(row) + (row.separator?.length ?? 0)
  }
  return total
}

/** A row with the characters of its cells, where the line tells them. */
export function withUnits(row: RegionRow, { cells }: Pick<GridLine, 'cells'>): RegionRow {
  if (!cells) return row
  const units: string[] = []
  const offsets: number[] = []
  for (let x = row.start; x < row.end; x++) {
    const { chars, width } = cells[x] ?? { chars: '', width: 1 }
    if (width > 0) units.push(chars || ' ')
    // The right half of a wide character belongs to its left one.
    offsets.push(Math.max(0, units.length - 1))
  }
  return { ...row, units, offsets: [...offsets, units.length] }
}

const unitsOf = ({ units, y, start, end }: RegionRow, grid: GridView): string[] =>
  units ?? (grid.line(y)?.text ?? '').slice(start, end).split('')

/** Rows in which what stands for a long paste or a picture is one character: one arrow passes it, one Backspace takes it. */
function withShortMarks(rows: RegionRow[], grid: GridView): RegionRow[] {
  const text = rows.flatMap((row) => unitsOf(row, grid)).join('')
  const marks = [...text.matchAll(SHORT_MARKS)]
  if (marks.length === 0) return rows
  let at = 0
  return rows.map((row) => {
    const units: string[] = []
    const places = unitsOf(row, grid).map((unit) => {
      const place = units.length
      const mark = marks.find(({ index, 0: { length } }) => at >= index && at < index + length)
      if (!mark) units.push(unit)
      // The rest of it may stand in the next row.
      else if (at === mark.index) units.push(mark[0])
      at += unit.length
      return place
    })
    const columns = Array.from({ length: row.end - row.start + 1 }, (_, column) => row.offsets?.[column] ?? column)
    return { ...row, units, offsets: columns.map((place) => places[place] ?? units.length) }
  })
}

/** The region of some rows, with the program's cursor in it. */
export function regionOf(found: RegionRow[], grid: GridView, agent: boolean): InputRegion {
  const { cursorY, cursorX } = grid
  const rows = agent ? withShortMarks(found, grid) : found
  const total = rows.reduce((sum, row) => sum + rowLength(row) + (row.separator?.length ?? 0), 0)
  return { rows, total, cursorIdx: indexAt({ rows, total }, cursorY, cursorX), agent }
}

/** Keys that lead the program's cursor to a cell, or to its nearest place in the text; empty when none do. */
export function clickMoveSeq(region: InputRegion, y: number, x: number): string {
  const distance = (row: RegionRow): number => Math.abs(row.y - y)
  const [first, ...others] = region.rows
  if (!first) return ''
  const nearest = others.reduce((best, row) => (distance(row) < distance(best) ? row : best), first)
  if (distance(nearest) > 1) return ''
  const by = indexAt(region, nearest.y, x) - region.cursorIdx
  return Math.abs(by) > MAX_MOVE ? '' : move(by)
}

const ordered = ({ total }: InputRegion, from: number, to: number): [number, number] => [
  Math.max(0, Math.min(from, to)),
  Math.min(total, Math.max(from, to)),
]

/** Keys that erase a part of the typed text; empty for nothing and for too much. */
export function eraseSeq(region: InputRegion, from: number, to: number): string {
  const [start, end] = ordered(region, from, to)
  if (end <= start || end - start > MAX_ERASE) return ''
  return move(end - region.cursorIdx) + DELETE_BACK.repeat(end - start)
}

export function regionText(region: InputRegion, grid: GridView, from: number, to: number): string {
  const [start, end] = ordered(region, from, to)
  const text = region.rows.flatMap((row) => [...unitsOf(row, grid), ...(row.separator ?? '')])
  return text.slice(start, Math.max(start, end)).join('')
}

/** The typed text as one line: words that the box broke apart stay apart. */
export function regionJoinedText({ rows, agent }: InputRegion, grid: GridView): string {
  return rows
    .map((row, i) => {
      const text = unitsOf(row, grid).join('')
      const next = rows[i + 1]
      if (!next) return text
      // Of an agent's row it is known how it ends. Who else breaks lines himself leaves some room at the edge.
      const edge = grid.line(next.y)?.isWrapped ? grid.cols : grid.cols - 2
      const breaks = agent ? row.separator !== undefined : row.end < edge
      return text && breaks && !text.endsWith(' ') ? `${text} ` : text
    })
    .join('')
}
