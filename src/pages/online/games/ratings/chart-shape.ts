import { localFormat } from '#pages/kit/format'

export interface RatingPoint {
  at: number
  elo: number
}

// In pixels of the drawing.
export const HEIGHT = 210
const SIDE = 30
const TOP = 26
/** The line that the area and the ticks stand on. */
export const FLOOR = HEIGHT - 30
/** Air above the highest and below the lowest rating, in rating points. */
const SPARE = 8
/** With more points than this, single dots would run together. */
const MOST_DOTS = 60
/** An extreme nearer to an end of the line would write over its label. */
const LABEL_WIDTH = 34

export type Anchor = 'start' | 'middle' | 'end'

export interface ChartLabel {
  x: number
  y: number
  text: string
  anchor: Anchor
}

const days = localFormat({ day: 'numeric', month: 'short' })
export const fmtDay = (at: number): string => days(at).replace('.', '')

/** Everything that the chart draws at rest; there are at least two points. */
export function chartShape(points: readonly RatingPoint[], width: number) {
  const last = points.length - 1
  const ratings = points.map(({ elo }) => elo)
  const low = Math.min(...ratings)
  const high = Math.max(...ratings)
  const span = high - low + 2 * SPARE
  const spots = points.map(({ elo }, index) => ({
    index,
    elo,
    x: SIDE + (index * (width - 2 * SIDE)) / last,
    y: TOP + (1 - (elo - low + SPARE) / span) * (FLOOR - TOP),
  }))
  const [first, end] = [spots[0]!, spots[last]!]
  const lowest = spots[ratings.indexOf(low)]!
  const extremes = [spots[ratings.indexOf(high)]!, lowest].filter(
    ({ x }) => x - first.x > LABEL_WIDTH && end.x - x > LABEL_WIDTH,
  )
  const labelled = [...new Set([first, ...extremes, end])]
  const anchorOf = (index: number): Anchor => (index === 0 ? 'start' : index === last ? 'end' : 'middle')

  const line = spots.map(({ x, y }, index) => `${index ? 'L' : 'M'}${x.toFixed(1)} ${y.toFixed(1)}`).join('')
  const dated = [...new Set([0, Math.round(last / 3), Math.round((2 * last) / 3), last])]
  const few = points.length <= MOST_DOTS
  return {
    spots,
    line,
    area: `${line}L${end.x.toFixed(1)} ${FLOOR}L${first.x.toFixed(1)} ${FLOOR}Z`,
    dots: few ? spots : labelled,
    ticks: few ? spots.map(({ x }) => x) : [],
    values: labelled.map(({ index, elo, x, y }): ChartLabel & { last: boolean } => {
      const below = index === lowest.index && index !== 0 && index !== last
      return { x, y: below ? y + 18 : y - 10, text: `${elo}`, anchor: anchorOf(index), last: index === last }
    }),
    dates: dated.map((index): ChartLabel => {
      return { x: spots[index]!.x, y: HEIGHT - 6, text: fmtDay(points[index]!.at), anchor: anchorOf(index) }
    }),
  }
}

/** The point under the pointer, whose `x` counts from the chart's left edge. */
export function pointAt(x: number, width: number, count: number): number {
  const index = Math.round(((x - SIDE) / (width - 2 * SIDE)) * (count - 1))
  return Math.min(Math.max(0, index), count - 1)
}

/** The text beside a point that the pointer is on, kept within the drawing. */
export function readoutAt({ x, y }: { x: number; y: number }, width: number): Omit<ChartLabel, 'text'> {
  const anchor = x < 60 ? 'start' : x > width - 60 ? 'end' : 'middle'
  return { x: Math.min(Math.max(8, x), width - 8), y: Math.max(14, y - 12), anchor }
}
