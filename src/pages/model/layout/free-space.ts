import type { Rect } from './metrics.ts'

const span = (a: number, aLength: number, b: number, bLength: number, gap: number): number =>
  Math.max(0, Math.min(a + aLength, b + bLength + gap) - Math.max(a, b - gap))

/** The area that `a` shares with `b` grown by the gap on every side. */
export const overlap = (a: Rect, b: Rect, gap = 0): number =>
  span(a.x, a.w, b.x, b.w, gap) * span(a.y, a.h, b.y, b.h, gap)

const holds = (outer: Rect, inner: Rect): boolean =>
  inner.x >= outer.x &&
  inner.y >= outer.y &&
  inner.x + inner.w <= outer.x + outer.w &&
  inner.y + inner.h <= outer.y + outer.h

/** What is left of a free rect around a taken one; the pieces overlap each other at the corners. */
function cut(free: Rect, taken: Rect): Rect[] {
  const right = free.x + free.w
  const bottom = free.y + free.h
  const takenRight = taken.x + taken.w
  const takenBottom = taken.y + taken.h
  if (taken.x >= right || takenRight <= free.x || taken.y >= bottom || takenBottom <= free.y) return [free]
  const pieces: Rect[] = []
  if (taken.x > free.x) pieces.push({ ...free, w: taken.x - free.x })
  if (takenRight < right) pieces.push({ ...free, x: takenRight, w: right - takenRight })
  if (taken.y > free.y) pieces.push({ ...free, h: taken.y - free.y })
  if (takenBottom < bottom) pieces.push({ ...free, y: takenBottom, h: bottom - takenBottom })
  return pieces
}

/** Every free rect of the area that lies inside no other free rect. */
export function freeRects(area: Rect, taken: readonly Rect[]): Rect[] {
  let free = [area]
  for (const rect of taken) {
    const pieces = free.flatMap((f) => cut(f, rect))
    free = pieces.filter(
      (piece, i) => !pieces.some((other, j) => i !== j && holds(other, piece) && (j < i || !holds(piece, other))),
    )
  }
  return free
}
