import type { DesktopWindow, Power, WindowHost } from '#desktop'

/** Focus that moves between two of our windows within this time does not count as leaving. */
const BLUR_SETTLE_MS = 200
/** The desktop gives the focus back a moment after unlocking. */
const UNLOCK_SETTLE_MS = 500

class AwayTracker {
  private since = 0
  private readonly now: () => number

  constructor(now: () => number = Date.now) {
    this.now = now
  }

  get away() {
    return this.since > 0
  }

  left() {
    this.since ||= this.now()
  }

  returned(): { since: number; awayMs: number } | undefined {
    if (!this.away) return
    const since = this.since
    this.since = 0
    return { since, awayMs: Math.max(0, this.now() - since) }
  }
}

export interface AwayDeps {
  windows: WindowHost
  power: Power
  /** Windows that a return counts for. */
  isUiWindow(window: DesktopWindow): boolean
  now?: () => number
}

/** Tells the window that the user comes back to how long nobody was there. */
export function installAwayTracking({ windows, power, isUiWindow, now }: AwayDeps) {
  const tracker = new AwayTracker(now)
  let settling: NodeJS.Timeout | undefined

  const deliver = (window: DesktopWindow | undefined) => {
    if (!window || !isUiWindow(window)) return
    const period = tracker.returned()
    if (period && !window.isDestroyed() && !window.page.isDestroyed()) window.page.send('window:returned', period)
  }

  windows.on('focusChanged', (focused) => {
    clearTimeout(settling)
    if (focused) deliver(focused)
    else {
      settling = setTimeout(() => {
        if (!windows.focused()) tracker.left()
      }, BLUR_SETTLE_MS)
    }
  })

  const back = () => setTimeout(() => deliver(windows.focused()), UNLOCK_SETTLE_MS)
  try {
    for (const event of ['lock', 'suspend'] as const) power.on(event, () => tracker.left())
    for (const event of ['unlock', 'resume'] as const) power.on(event, back)
  } catch (error) {
    console.error('[away]', error)
  }
}
