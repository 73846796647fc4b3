import { trackTerminalMouseEncoding } from '../support/mouse-encoding.ts'
import { cellAt, screenOf } from '../support/widget-inside.ts'
import type { PaneCore } from './core.ts'

const MIN_CELL_PX = 4
const UNKNOWN_CELL_PX = 16
/** A wheel that clicks jumps by at least so much; touchpads move in small steps. */
const CLICK_DELTA_PX = 40
const CLICK_LINES = 3
/** One turn must not send a full-screen program to the other end of its text. */
const MAX_KEYS = 5
const BURST_MS = 400
/** The old mouse report has one byte for a column, and counts from 32. */
const MAX_LEGACY_CELL = 223
const JUMP_LINES = 2

/** The pane scrolls itself: in halves for a wheel that clicks, at once for a touchpad, by keys where programs do it. */
export function takeWheel(core: PaneCore): void {
  const { host, widget, input, debug } = core
  const { term } = widget
  const encoding = trackTerminalMouseEncoding(term)
  /** Part of a line that the wheel has turned and the screen has not. */
  let rest = 0
  let toScroll = 0
  let frame = 0
  let burst: { n: number; dy: number; from: number; lines: number } | undefined
  let burstTimer: ReturnType<typeof setTimeout> | undefined

  const wheelToLines = ({ deltaMode, deltaY }: WheelEvent): number => {
    if (deltaMode === WheelEvent.DOM_DELTA_LINE) return deltaY
    if (deltaMode === WheelEvent.DOM_DELTA_PAGE) return deltaY * term.rows
    const { height } = (screenOf(term) ?? host).getBoundingClientRect()
    return deltaY / (height > 0 ? Math.max(MIN_CELL_PX, height / Math.max(1, term.rows)) : UNKNOWN_CELL_PX)
  }

  const stopAnimation = (): void => {
    cancelAnimationFrame(frame)
    frame = 0
    toScroll = 0
  }

  const animate = (): void => {
    const step = Math.sign(toScroll) * Math.ceil(Math.abs(toScroll) / 2)
    term.scrollLines(step)
    toScroll -= step
    frame = toScroll === 0 ? 0 : requestAnimationFrame(animate)
  }

  const logBurst = (event: WheelEvent, lines: number): void => {
    burst ??= { n: 0, dy: 0, from: term.buffer.active.viewportY, lines: 0 }
    burst.n++
    burst.dy += event.deltaY
    burst.lines += lines
    burstTimer ??= setTimeout(() => {
      const { viewportY, baseY } = term.buffer.active
      debug({ ev: 'wheel', ...burst, viewportY, baseY })
      burst = undefined
      burstTimer = undefined
    }, BURST_MS)
  }

  const wheelReport = (event: WheelEvent, up: boolean): string => {
    const button = up ? 64 : 65
    const under = cellAt(term, event) ?? { col: 0, row: 0 }
    const col = Math.max(1, Math.min(under.col + 1, term.cols))
    const row = Math.max(1, Math.min(under.row + 1, term.rows))
    if (encoding.sgr) return `\x1b[<${button};${col};${row}M`
    const cells = [col, row].map((cell) => Math.min(cell, MAX_LEGACY_CELL))
    return `\x1b[M${String.fromCharCode(32 + button, ...cells.map((cell) => 32 + cell))}`
  }

  const scrollAltScreen = (event: WheelEvent, lines: number): void => {
    const up = lines < 0
    const steps = Math.max(1, Math.min(MAX_KEYS, Math.round(Math.abs(lines))))
    const { mouseTrackingMode } = term.modes
    const key = up ? '\x1b[A' : '\x1b[B'
    if (mouseTrackingMode !== 'none') input.sendInput(wheelReport(event, up))
    // The picture may still be the last program's: the next one would take the keys for its own input line.
    else if (!core.sleep.takesInput || core.sleep.letsThrough(key)) input.sendInput(key.repeat(steps))
    debug({ ev: 'wheel-alt', mouse: mouseTrackingMode, sgr: encoding.sgr, lines: Math.round(lines), steps })
  }

  const handleWheel = (event: WheelEvent): void => {
    rest += wheelToLines(event)
    const whole = Math.trunc(rest)
    rest -= whole
    if (term.buffer.active.type === 'alternate') {
      if (whole !== 0) scrollAltScreen(event, whole)
      return
    }
    const most = Math.max(1, term.rows - 1)
    const lines = Math.max(-most, Math.min(most, whole))
    logBurst(event, lines)
    if (lines === 0) return
    const clicks = event.deltaMode === WheelEvent.DOM_DELTA_LINE || Math.abs(event.deltaY) >= CLICK_DELTA_PX
    if (!clicks || Math.abs(lines) < CLICK_LINES) {
      stopAnimation()
      term.scrollLines(lines)
      return
    }
    if (Math.sign(toScroll) === -Math.sign(lines)) stopAnimation()
    toScroll += lines
    if (frame === 0) frame = requestAnimationFrame(animate)
  }

  term.attachCustomWheelEventHandler((event) => {
    event.preventDefault()
    handleWheel(event)
    return false
  })
  const typing = term.onData(stopAnimation)

  let last = { viewportY: 0, baseY: 0 }
  // Not with each scroll, which output causes with every line.
  const jumps = term.onRender(() => {
    const { viewportY, baseY } = term.buffer.active
    const { viewportY: from, baseY: prevBy } = last
    last = { viewportY, baseY }
    const fromAbove = prevBy - from > JUMP_LINES
    if (fromAbove && viewportY === baseY && viewportY - from > JUMP_LINES) {
      debug({ ev: 'snap', from, to: viewportY, by: baseY, prevBy })
    }
  })

  core.onEnd(() => {
    stopAnimation()
    clearTimeout(burstTimer)
    typing.dispose()
    jumps.dispose()
    encoding.dispose()
  })
}
