// The height of every row is known before it is drawn, so that a long list scrolls without measuring the page.
import { dateGroup } from '#pages/kit/format'
import { type SessionListRow, sessionWhen } from '#shared/programs/conversations'

export const ROW_H1 = 56
const ROW_H2 = 74
export const GROUP_H = 32
/** What a row has beside its title: the icon and the padding. */
export const TITLE_INSET = 58

const FORK_MARK = 16
/** A title that only just fits on the canvas may not fit in the page. */
const SLACK = 3
/** By this share a line may differ from the sum of its letters. */
const KERNING = 0.04
const MAX_CACHED_WIDTHS = 20_000

export interface TitleBox {
  width: number
  font: string
}

export interface ListedRow {
  row: SessionListRow
  /** The title takes two lines. */
  two: boolean
  /** Stands above the first row of a group. */
  group?: { label: string; count: number }
}

const widths = new Map<string, number>()
let measuredFont = ''
let canvas: CanvasRenderingContext2D | null | undefined

function textWidth(text: string, font: string): number {
  canvas ??= document.createElement('canvas').getContext('2d')
  if (!canvas) return 0
  if (font !== measuredFont || widths.size > MAX_CACHED_WIDTHS) {
    widths.clear()
    measuredFont = font
    canvas.font = font
  }
  if (!widths.has(text)) widths.set(text, canvas.measureText(text).width)
  return widths.get(text)!
}

/** Measuring thousands of titles takes too long: the sum of their letters decides all but the close cases. */
function isWider(text: string, room: number, font: string): boolean {
  let sum = 0
  for (const letter of text) {
    sum += textWidth(letter, font)
    if (sum > room * (1 + KERNING)) return true
  }
  return sum > room * (1 - KERNING) && textWidth(text, font) > room
}

export const pinnedFirst = (rows: readonly SessionListRow[]): SessionListRow[] => [
  ...rows.filter(({ pinned }) => pinned),
  ...rows.filter(({ pinned }) => !pinned),
]

export function layOut(rows: readonly SessionListRow[], { width, font }: TitleBox, now = Date.now()): ListedRow[] {
  let group: ListedRow['group']
  return rows.map((row) => {
    const label = row.pinned ? 'Закреплённые' : dateGroup(sessionWhen(row), now)
    const two = isWider(row.title, width - SLACK - (row.forkedFrom ? FORK_MARK : 0), font)
    if (group?.label === label) {
      group.count++
      return { row, two }
    }
    group = { label, count: 1 }
    return { row, two, group }
  })
}

export const heightOf = ({ two, group }: ListedRow): number => (two ? ROW_H2 : ROW_H1) + (group ? GROUP_H : 0)
