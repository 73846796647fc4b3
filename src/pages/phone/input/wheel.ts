import type { PhoneInputEvent, PhoneOs } from '#shared/phone'
import type { Place } from './pointer.ts'

/** Turns of this time travel as one. */
const BURST_MS = { android: 30, ios: 50 }

/** By the event's `deltaMode`: pixels, lines, pages. */
const NOTCHES = [1 / 100, 1 / 3, 3]

/** Adds up what the wheel says, in notches. */
export function createWheel(os: PhoneOs, send: (event: PhoneInputEvent) => void) {
  let burst: { place: Place; dx: number; dy: number } | undefined

  return function turn({ deltaX, deltaY, deltaMode }: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode'>, at: Place) {
    const unit = NOTCHES[deltaMode] ?? 0
    if (!burst) {
      setTimeout(() => {
        const { place, dx, dy } = burst!
        burst = undefined
        // A wheel turned down is positive in the page, and negative on the phone.
        send({ t: 'scroll', x: place.x, y: place.y, dx: -dx, dy: -dy })
      }, BURST_MS[os])
    }
    burst = { place: at, dx: (burst?.dx ?? 0) + deltaX * unit, dy: (burst?.dy ?? 0) + deltaY * unit }
  }
}
