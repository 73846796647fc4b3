import { clamp } from '#shared/base'
import type { PhonePoint } from '#shared/phone'

/** One notch of the wheel, as parts of the screen. */
const NOTCH = { x: 0.2, y: 0.14 }
/** More would be outdated before the phone has done it: a drag takes it 0.7 s. */
const DRAGS = 2
const LONGEST = 0.7
const SHORTEST_POINTS = 8
const MS_PER_POINT = 0.45
/** A finger that rests before it lifts leaves no momentum. */
const REST_MS = 80

/** Where the finger may be: nearer to the edges the system takes the drag for itself. */
const BAND = { x: [0.1, 0.9], y: [0.12, 0.88] } as const

/** The drags that move the content as far as the wheel has turned, and no farther. */
export function scrollDrags(size: { w: number; h: number }, at: { x: number; y: number }, dx: number, dy: number) {
  const length = { x: size.w, y: size.h }
  const left = { x: dx * NOTCH.x * length.x, y: dy * NOTCH.y * length.y }
  const drags: PhonePoint[][] = []

  const plan = (axis: 'x' | 'y') => {
    const way = clamp(left[axis], -LONGEST * length[axis], LONGEST * length[axis])
    left[axis] -= way
    const [least, most] = BAND[axis]
    const from = clamp(at[axis], least * length[axis] - Math.min(way, 0), most * length[axis] - Math.max(way, 0))
    return { from, to: from + way, way }
  }

  while (drags.length < DRAGS && Math.max(Math.abs(left.x), Math.abs(left.y)) >= SHORTEST_POINTS) {
    const x = plan('x')
    const y = plan('y')
    const ms = clamp(MS_PER_POINT * Math.hypot(x.way, y.way), 80, 200)
    const end = { x: x.to, y: y.to }
    drags.push([
      { x: x.from, y: y.from, ms: 0 },
      { ...end, ms },
      { ...end, ms: REST_MS },
    ])
  }
  return drags
}
