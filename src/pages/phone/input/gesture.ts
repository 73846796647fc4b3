import type { PhonePoint } from '#shared/phone'

/** An iPhone carries a gesture out in its own time: a slow drag would hold up all that follows. */
const BUDGET_MS = 350
const MAX_POINTS = 8

/** The finger that moved less than this far in its last moments had stopped. */
const STOP_PX = 4
const TAIL_MS = 90
/** Long enough at rest for the phone not to fling the page. */
const REST_MS = 120
const SHORTEST_MS = 8

/** A place of a drag: fractions of the picture, and when the finger was there. */
export interface TimedPoint {
  x: number
  y: number
  t: number
}

/** Makes a recorded drag short enough to be replayed, with the speed at which the finger left the glass. */
export function compressGesture(points: readonly TimedPoint[], width: number, height: number): PhonePoint[] {
  const end = points.at(-1)
  if (!end) return []
  const tail = points.find(({ t }) => end.t - t <= TAIL_MS) ?? end
  const stopped = Math.hypot((end.x - tail.x) * width, (end.y - tail.y) * height) < STOP_PX

  const step = Math.max(1, Math.ceil(points.length / MAX_POINTS))
  const kept = points.filter((point, index) => index % step === 0 || point === end)
  const segments = kept.slice(1).map((point, index) => point.t - kept[index]!.t)
  const flick = stopped ? 0 : (segments.at(-1) ?? 0)
  const body = end.t - kept[0]!.t - flick
  const scale = Math.min(1, BUDGET_MS / body)

  const gesture = kept.map(({ x, y }, index) => {
    if (index === 0) return { x, y, ms: 0 }
    const real = !stopped && index === kept.length - 1
    return { x, y, ms: Math.max(SHORTEST_MS, Math.round(segments[index - 1]! * (real ? 1 : scale))) }
  })
  return stopped ? [...gesture, { x: end.x, y: end.y, ms: REST_MS }] : gesture
}
