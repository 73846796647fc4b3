export interface Point {
  x: number
  y: number
}

/** A cubic Bézier curve by its control points. */
export type Curve = readonly [Point, Point, Point, Point]

/** Enough for a flight across the window to look even. */
const ARC_STEPS = 36

export const lerp = (a: Point, b: Point, k: number): Point => ({ x: a.x + (b.x - a.x) * k, y: a.y + (b.y - a.y) * k })

export function bez([a, b, c, d]: Curve, t: number): Point {
  const middle = lerp(b, c, t)
  return lerp(lerp(lerp(a, b, t), middle, t), lerp(middle, lerp(c, d, t), t), t)
}

/** The curve between two values of its parameter. */
export function section([a, b, c, d]: Curve, from: number, to: number): Curve {
  /** Takes another value for each of the three steps that lead to a point of the curve. */
  const blend = (r: number, s: number, t: number) => {
    const middle = lerp(b, c, r)
    return lerp(lerp(lerp(a, b, r), middle, s), lerp(middle, lerp(c, d, r), s), t)
  }
  return [blend(from, from, from), blend(from, from, to), blend(from, to, to), blend(to, to, to)]
}

/** The way covered after each of `n` even steps of the parameter, from 0: by it a point moves at even speed. */
export function arc(points: Curve, n = ARC_STEPS): number[] {
  const lengths = [0]
  let covered = 0
  let from = points[0]
  for (let step = 1; step <= n; step++) {
    const to = bez(points, step / n)
    covered += Math.hypot(to.x - from.x, to.y - from.y)
    lengths.push(covered)
    from = to
  }
  return lengths
}

export const easeInOut = (t: number): number => (t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2)

export const easeOut = (t: number): number => 1 - (1 - t) ** 3
