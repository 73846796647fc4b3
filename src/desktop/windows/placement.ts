import { setTimeout as sleep } from 'node:timers/promises'
import { messageOf, serialQueue } from '#shared/base'
import type { Target } from '../browser/engine.ts'
import type { Session } from '../protocol/devtools.ts'
import { ASSUMED_DISPLAY } from '../system/displays.ts'
import { createPolling } from '../system/polling.ts'
import type { DesktopWindow, Displays, Rect, WindowEvents, WindowOptions } from '../types.ts'
import type { Frame } from './transport.in-page.ts'
import { type Borders, type NativeWindow, nativeWindowOf, type SizeLimits, type WindowState } from './x11-windows.ts'

/** The browser reports no moves, so the bounds are polled this often. */
const LOOK_MS = 500
/** With X11 the polling stops this long after the window's last event. */
const STILL_MS = 5000

/** A window manager takes its time over a change; the bounds that it reports meanwhile are ignored. */
const SETTLE_MS = 300
/** Some window managers refuse a full screen without a word. */
const FULL_SCREEN_MS = 3000
const SETTLE_STEP_MS = 20

interface BrowserBounds {
  left: number
  top: number
  width: number
  height: number
  windowState: WindowState
}

export interface PlacementDeps {
  options: Pick<WindowOptions, 'x' | 'y' | 'width' | 'height' | 'minWidth' | 'minHeight'>
  displays: Displays
  emit(event: keyof WindowEvents): void
}

export const reportHint = (error: Error) => console.error('[desktop] оконный менеджер:', error.message)

/**
 * The bounds and the state of a window: what the application wants of them, and what the browser, the window manager and
 * the user make of that.
 */
export function createPlacement({ options, displays, emit }: PlacementDeps) {
  let target: Target | undefined
  let browser: Session | undefined
  let native: NativeWindow | undefined
  /** The browser's id of the window; 0 while it is not on the screen. */
  let windowId = 0
  /** The browser's id of a window that is held off screen. */
  let unseenId = 0

  let bounds: Rect = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height }
  /** The bounds in the normal state. */
  let normal = bounds
  let placed = options.x !== undefined && options.y !== undefined
  let limits: SizeLimits = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 }
  /**
   * What the browser itself draws around the page, measured by a page at 100 %. Under X11 that is nothing, and this is
   * not used: during a resize the page's outer and inner sizes disagree.
   */
  let frame: Frame = { width: 0, height: 0 }

  let state: WindowState = 'normal'
  /** State to which a minimised window returns. */
  let beforeMinimize: WindowState = 'normal'
  let beforeFullScreen: WindowState = 'normal'

  const polling = createPolling(() => look(), LOOK_MS)

  const readBounds = async () => {
    const answer = await browser?.send('Browser.getWindowBounds', { windowId })
    // The type serves for changes too, where fields may be left out; an answer has them all.
    const found = answer?.bounds as BrowserBounds | undefined
    // The browser does not know of a full screen that the window manager made.
    const fullScreen = found?.windowState !== 'minimized' && native?.isFullScreen()
    return found && fullScreen ? { ...found, windowState: 'fullscreen' as const } : found
  }
  const writeBounds = async (wanted: Partial<BrowserBounds>) => {
    if (windowId) await browser?.send('Browser.setWindowBounds', { windowId, bounds: wanted })
  }

  /** Our own changes run one after another; the bounds are not polled until the last has settled. */
  const changes = serialQueue()
  let changing = 0
  const enqueue = (change: () => Promise<unknown>) => {
    changing++
    void changes.run(async () => {
      try {
        await change()
        await sleep(SETTLE_MS, undefined, { ref: false })
      } catch (error) {
        // Without a browser the window gets its place and state when it is back.
        if (windowId) console.error('[desktop] окно:', messageOf(error))
      }
      changing--
      void look()
    })
  }

  /** The browser leads from one special state to another only by way of the normal one. */
  const showAs = async (next: WindowState) => {
    const before = (await readBounds())?.windowState
    if (before === next) return
    if (native && next === 'fullscreen') {
      if (before === 'minimized') await writeBounds({ windowState: 'normal' })
      await native.setFullScreen(true)
      // Looked at before the window manager has told of it, the window would seem to have left it again.
      for (const end = Date.now() + FULL_SCREEN_MS; !native.isFullScreen() && Date.now() < end; )
        await sleep(SETTLE_STEP_MS)
      return
    }
    if (native && before === 'fullscreen') {
      if (next === 'minimized') return writeBounds({ windowState: next })
      await native.setFullScreen(false)
    } else await writeBounds({ windowState: 'normal' })
    for (let waited = 0; waited < SETTLE_MS; waited += SETTLE_STEP_MS) {
      const now = (await readBounds())?.windowState
      if (now === 'normal') break
      // A window that leaves the full screen first becomes what it was before.
      if (now === next) return
      if (now === 'maximized') await writeBounds({ windowState: 'normal' })
      await sleep(SETTLE_STEP_MS)
    }
    if (next !== 'normal') await writeBounds({ windowState: next })
  }

  const become = (next: WindowState) => {
    if (next === state) return
    const before = state
    state = next
    if (next === 'minimized') beforeMinimize = before
    if (next === 'fullscreen') beforeFullScreen = before === 'maximized' ? 'maximized' : 'normal'
    if (before === 'fullscreen') emit('leaveFullScreen')
    if (before === 'minimized') emit('restore')
    else if (before === 'maximized' && next === 'normal') emit('unmaximize')
    if (next === 'fullscreen') emit('enterFullScreen')
    if (next === 'maximized' && before !== 'minimized') emit('maximize')
    if (next === 'minimized') emit('minimize')
  }
  const change = (next: WindowState) => {
    if (next === state) return
    become(next)
    if (windowId) enqueue(() => showAs(next))
  }

  const take = ({ left, top, width, height, windowState }: BrowserBounds) => {
    become(windowState)
    if (windowState === 'minimized') return
    const now = { x: left, y: top, width, height }
    const before = bounds
    bounds = now
    if (windowState === 'normal') normal = now
    if (now.width !== before.width || now.height !== before.height) emit('resize')
    if (now.x !== before.x || now.y !== before.y) emit('move')
  }
  const look = async () => {
    if (!windowId || changing > 0) return
    try {
      const found = await readBounds()
      if (!found || changing > 0) return
      // Where the window manager or the user has put it is where it comes back after the browser's death.
      placed ||= found.windowState === 'normal'
      take(found)
    } catch {
      // The window is closing; its target reports that.
    }
  }

  const applyLimits = () => void native?.limitSize(limits).catch(reportHint)

  /** The place of a window is that of its content: a title bar above the screen's edge could not be taken hold of. */
  const keepInReach = ({ left, right, top, bottom }: Borders) => {
    const area = displays.matching(normal).workArea
    // A window made for a larger screen is cut to fit; one that the user stretched over several displays stays wide.
    const room = placed ? displays.list().reduce((sum, { workArea }) => sum + workArea.width, 0) : area.width
    const width = Math.max(limits.width, Math.min(normal.width, room - left - right))
    const height = Math.max(limits.height, Math.min(normal.height, area.height - top - bottom))
    const x = width < normal.width ? area.x + left : normal.x
    const y = height < normal.height ? area.y + top : Math.max(normal.y, area.y + top)
    normal = { x, y, width, height }
    if (state === 'normal') take({ left: x, top: y, width, height, windowState: state })
  }

  const controls = {
    minimize: () => change('minimized'),
    restore: () => change(state === 'minimized' ? beforeMinimize : 'normal'),
    maximize: () => change('maximized'),
    unmaximize() {
      if (state === 'maximized') change('normal')
    },
    setFullScreen(on) {
      if (on) change('fullscreen')
      else if (state === 'fullscreen') change(beforeFullScreen)
    },
    setBounds(wanted) {
      placed = true
      change('normal')
      const { x: left, y: top, width, height } = wanted
      if (windowId) enqueue(() => writeBounds({ left, top, width, height }))
      take({ left, top, width, height, windowState: 'normal' })
    },
    limitSize(width, height, aspect) {
      limits = { width, height, aspect }
      applyLimits()
    },

    bounds: () => bounds,
    normalBounds: () => normal,
    contentSize() {
      const { width, height } = bounds
      const isFrameless = native || state === 'fullscreen'
      return isFrameless ? { width, height } : { width: width - frame.width, height: height - frame.height }
    },
    decorationSize() {
      const { left = 0, right = 0, top = 0, bottom = 0 } = native?.borders() ?? {}
      return { width: left + right, height: top + bottom }
    },
    isMinimized: () => state === 'minimized',
    isMaximized: () => state === 'maximized',
    isFullScreen: () => state === 'fullscreen',
  } satisfies Partial<DesktopWindow>

  return {
    /** What the window itself offers of its placement. */
    controls,
    native: () => native,
    /** Reads the bounds anew, unless a change of ours is under way. */
    look,
    noteFrame(measured: Frame) {
      if (state !== 'fullscreen' && measured.width >= 0 && measured.height >= 0) frame = measured
    },

    /** Gives a window that has just opened its place and state; one that is still unseen gets them when it appears. */
    async attach(opened: Target, root: Session) {
      target = opened
      browser = root
      polling.continueFor(Number.POSITIVE_INFINITY)
      const found = await root.send('Browser.getWindowForTarget', { targetId: opened.id })
      const unseen = await nativeWindowOf(opened, displays)
      // The window closed meanwhile.
      if (target !== opened) return
      if (unseen) {
        native = unseen
        polling.continueFor(STILL_MS)
        unseen.onEvent(() => native === unseen && polling.continueFor(STILL_MS))
        unseenId = found.windowId
        keepInReach(unseen.borders())
        unseen.resizeUnseen(normal)
        applyLimits()
        return
      }
      windowId = found.windowId
      if (!placed) normal = { ...normal, x: found.bounds.left ?? 0, y: found.bounds.top ?? 0 }
      // A screen that is only assumed would cut a window made for a larger one.
      const knowsScreens = process.platform !== 'linux' && displays.primary() !== ASSUMED_DISPLAY
      if (knowsScreens) keepInReach({ left: 0, right: 0, top: 0, bottom: 0 })
      const { x: left, y: top, width, height } = normal
      await root.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
      normal = { x: left, y: top, width, height }
      if (state === 'normal') bounds = normal
      else enqueue(() => showAs(state))
    },
    detach() {
      polling.stop()
      target = undefined
      browser = undefined
      native = undefined
      windowId = 0
      unseenId = 0
    },

    /** Also while the window has yet to open. */
    isUnseen: () => windowId === 0,
    /** Brings an unseen window to the screen. */
    appear({ background, inactive }: { background(): string; inactive: boolean }, onAppeared: () => void) {
      const unseen = native
      if (!unseen || !unseenId) return
      // Read again: a window manager may be late with its borders.
      keepInReach(unseen.borders())
      windowId = unseenId
      unseenId = 0
      // Queued: a state that is set right after `show` counts too.
      enqueue(async () => {
        await unseen.appear({ bounds: normal, placed, state, background: background(), inactive })
        onAppeared()
      })
    },
  }
}
