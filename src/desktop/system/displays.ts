import { createEvents } from '#shared/base'
import type { Display, Displays, Rect } from '../types.ts'

/** The browser does not tell of a monitor that comes or goes. */
export const DISPLAY_LOOK_MS = 5_000

/** The size of the commonest monitor. */
export const ASSUMED_SIZE = { width: 1920, height: 1080 }
const ASSUMED_BOUNDS = { x: 0, y: 0, ...ASSUMED_SIZE }
/** Used until the real displays are known. */
export const ASSUMED_DISPLAY: Display = {
  id: 0,
  bounds: ASSUMED_BOUNDS,
  workArea: ASSUMED_BOUNDS,
  scaleFactor: 1,
  primary: true,
}

/** What the browser knows of one screen. */
export interface ScreenInfo {
  left: number
  top: number
  width: number
  height: number
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
  devicePixelRatio: number
  isPrimary: boolean
}

export const displayOf = (screen: ScreenInfo, index: number): Display => ({
  id: index,
  bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
  workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
  scaleFactor: screen.devicePixelRatio,
  primary: screen.isPrimary,
})

const overlap = (a: Rect, b: Rect) => {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return width > 0 && height > 0 ? width * height : 0
}

/** From the middle of one to the middle of the other. */
const distance = (a: Rect, b: Rect) =>
  Math.hypot(a.x + a.width / 2 - b.x - b.width / 2, a.y + a.height / 2 - b.y - b.height / 2)

export interface KnownDisplays extends Displays {
  set(displays: Display[]): void
}

export function createDisplays(first: Display[]): KnownDisplays {
  const events = createEvents<{ changed: [] }>('desktop')
  let displays = first
  return {
    set(now) {
      if (now.length === 0 || JSON.stringify(now) === JSON.stringify(displays)) return
      displays = now
      events.emit('changed')
    },
    list: () => [...displays],
    primary: () => displays.find(({ primary }) => primary) ?? displays[0]!,
    matching(rect) {
      const [best] = [...displays].sort(
        (a, b) =>
          overlap(b.bounds, rect) - overlap(a.bounds, rect) || distance(a.bounds, rect) - distance(b.bounds, rect),
      )
      return best!
    },
    on: events.on,
  }
}
