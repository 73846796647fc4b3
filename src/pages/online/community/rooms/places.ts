import { clamp } from '#shared/base'
import type { RoomFrame, RoomItem } from '#shared/online/community'

type Geom = RoomItem['geom']

const COLUMNS = 3
const EDGE = 20
const STEP = { x: 420, y: 300 }
const SIZE = { w: 400, h: 280 }

/** Where the next card goes when so many lie there. */
export const nextPlace = (count: number): Geom => ({
  x: EDGE + (count % COLUMNS) * STEP.x,
  y: EDGE + Math.floor(count / COLUMNS) * STEP.y,
  ...SIZE,
})

/** Where the next card covers no other: the last place may be taken although an earlier card was taken off. */
export function freePlace(items: readonly Pick<RoomItem, 'geom'>[]): Geom {
  for (let count = items.length; ; count++) {
    const place = nextPlace(count)
    if (!items.some(({ geom }) => geom.x === place.x && geom.y === place.y)) return place
  }
}

/** Strangers place their cards: each stays where it can be reached, and no larger than a window. */
export const boxOf = ({ x, y, w, h }: Geom) => ({
  left: clamp(x, 0, 20_000),
  top: clamp(y, 0, 20_000),
  width: clamp(w, 200, 2_000),
  height: clamp(h, 100, 2_000),
})

/** The head of a card and its padding. */
const AROUND = { width: 20, height: 50 }
/** Of the code face, for each pixel of its size. */
const LETTER = { width: 0.6, height: 1.25 }

/** The size of letters at which a whole screen fits its card, as far as it can be read then. */
export const letterSize = ({ cols, rows }: Pick<RoomFrame, 'cols' | 'rows'>, { w, h }: Geom): number =>
  clamp(Math.min((w - AROUND.width) / (cols * LETTER.width), (h - AROUND.height) / (rows * LETTER.height)), 6, 12)
