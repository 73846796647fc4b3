import { setTimeout as sleep } from 'node:timers/promises'
import { createEvents, messageOf, serialQueue } from '#shared/base'
import type { FirstLook, Target } from '../browser/engine.ts'
import type { Session, Tell } from '../protocol/devtools.ts'
import { createPolling } from '../system/polling.ts'
import type { DesktopWindow, Displays, Rect, WindowEvents, WindowOptions } from '../types.ts'
import { LOAD_MS, whenDrawn } from './drawn.ts'
import { createPage, type EnginePage, type PageDeps, type PageState } from './page.ts'
import { SEND_UNSAVED } from './page-script.ts'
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

export interface WindowDeps extends Omit<PageDeps, 'window' | 'onState' | 'onDeveloperTools'> {
  options: WindowOptions
  onFocus(): void
  onClosed(): void
  displays: Displays
}

export interface EngineWindow extends DesktopWindow {
  readonly page: EnginePage
  targetId(): string | undefined
  native(): NativeWindow | undefined
  firstLook(): FirstLook
  attach(target: Target, browser: Session): Promise<void>
  /** The browser died: the window waits for `attach`. */
  detach(): void
  /** The window has closed for good. */
  gone(): void
}

/** Tells the window from all others in its first document. */
export const windowName = (id: number) => `w${id}`

export function createWindow({ options, onFocus, onClosed, displays, ...pageDeps }: WindowDeps): EngineWindow {
  const events = createEvents<WindowEvents>('desktop')
  const name = windowName(pageDeps.id)
  let target: Target | undefined
  let browser: Session | undefined
  let windowId = 0
  let bounds: Rect = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height }
  let placed = options.x !== undefined && options.y !== undefined
  let normal = bounds
  /**
   * What the browser itself draws around the page, measured by a page at 100 %. Under X11 that is nothing, and this is
   * not used: during a resize the page's outer and inner sizes disagree.
   */
  let frame: Frame = { width: 0, height: 0 }
  let state: WindowState = 'normal'
  /** State to which a minimised window returns. */
  let beforeMinimize: WindowState = 'normal'
  let beforeFullScreen: WindowState = 'normal'
  let visible = false
  let focused = false
  let destroyed = false
  let ready = false
  let title = options.title
  let background = options.backgroundColor
  let limits: SizeLimits = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 }
  let native: NativeWindow | undefined
  /** The browser's id of a window that is held off screen; `windowId` is 0 until it appears. */
  let unseenId = 0
  let drawn = false
  /** `focus` was called while the window was unseen. */
  let wantsFocus = false
  let closeAsked = false
  let loadTimer: NodeJS.Timeout | undefined
  const polling = createPolling(() => look(), LOOK_MS)

  const send: Tell = (method, ...params) => {
    browser?.send(method, ...params).catch((error) => {
      if (!destroyed && browser) console.error(`[desktop] ${method}:`, error.message)
    })
  }
  const readBounds = async () => {
    const answer = await browser?.send('Browser.getWindowBounds', { windowId })
    // The type serves for changes too, where fields may be left out; an answer has them all.
    const found = answer?.bounds as BrowserBounds | undefined
    // The browser does not know of a full screen that the window manager made.
    const fullScreen = found?.windowState !== 'minimized' && native?.isFullScreen()
    return found && fullScreen ? { ...found, windowState: 'fullscreen' as const } : found
  }
  const setBounds = async (wanted: Partial<BrowserBounds>) => {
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
      if (before === 'minimized') await setBounds({ windowState: 'normal' })
      await native.setFullScreen(true)
      // Looked at before the window manager has told of it, the window would seem to have left it again.
      for (const end = Date.now() + FULL_SCREEN_MS; !native.isFullScreen() && Date.now() < end; )
        await sleep(SETTLE_STEP_MS)
      return
    }
    if (native && before === 'fullscreen') {
      if (next === 'minimized') return setBounds({ windowState: next })
      await native.setFullScreen(false)
    } else await setBounds({ windowState: 'normal' })
    for (let waited = 0; waited < SETTLE_MS; waited += SETTLE_STEP_MS) {
      const now = (await readBounds())?.windowState
      if (now === 'normal') break
      // A window that leaves the full screen first becomes what it was before.
      if (now === next) return
      if (now === 'maximized') await setBounds({ windowState: 'normal' })
      await sleep(SETTLE_STEP_MS)
    }
    if (next !== 'normal') await setBounds({ windowState: next })
  }

  const become = (next: WindowState) => {
    if (next === state) return
    const before = state
    state = next
    if (next === 'minimized') beforeMinimize = before
    if (next === 'fullscreen') beforeFullScreen = before === 'maximized' ? 'maximized' : 'normal'
    if (before === 'fullscreen') events.emit('leaveFullScreen')
    if (before === 'minimized') events.emit('restore')
    else if (before === 'maximized' && next === 'normal') events.emit('unmaximize')
    if (next === 'fullscreen') events.emit('enterFullScreen')
    if (next === 'maximized' && before !== 'minimized') events.emit('maximize')
    if (next === 'minimized') events.emit('minimize')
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
    if (now.width !== before.width || now.height !== before.height) events.emit('resize')
    if (now.x !== before.x || now.y !== before.y) events.emit('move')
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
      // The window is closing; `onGone` reports that.
    }
  }

  const reportHint = (error: Error) => console.error('[desktop] оконный менеджер:', error.message)
  const applyLimits = () => void native?.limitSize(limits).catch(reportHint)
  /** A page that has gone meanwhile needs neither title nor colour. */
  const tellPage: Tell = (method, ...params) => void target?.session.send(method, ...params).catch(() => {})
  const applyTitle = () =>
    tellPage('Runtime.evaluate', {
      expression: `document.title = ${JSON.stringify(title)}`,
      silent: true,
      // A page that the user has not touched yet could not object when he closes it.
      userGesture: true,
    })
  /** The colour that shows where the page has not drawn yet. */
  const applyBackground = () => {
    const [r = 0, g = 0, b = 0] = [1, 3, 5].map((at) => Number.parseInt(background.slice(at, at + 2), 16))
    tellPage('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } })
  }

  let toolsId: string | undefined
  const toggleDeveloperTools = async () => {
    const open = toolsId
    toolsId = undefined
    if (open) {
      const closed = browser?.send('Target.closeTarget', { targetId: open })
      // The user may have closed the tools already; then the key opens them.
      if (await closed?.then(() => true).catch(() => false)) return
    }
    if (target) toolsId = (await browser?.send('Target.openDevTools', { targetId: target.id }))?.targetId
  }

  const setFocused = (now: boolean) => {
    if (now === focused) return
    focused = now
    events.emit(now ? 'focus' : 'blur')
    onFocus()
  }
  const onState = (page: PageState) => {
    if (window.page.zoom() === 1 && state !== 'fullscreen' && page.frame.width >= 0 && page.frame.height >= 0)
      frame = page.frame
    setFocused(page.focused)
    void look()
  }

  /** Gives a window that has just opened its place and state; one that is still unseen gets them when it appears. */
  const place = async (opened: Target, root: Session) => {
    const found = await root.send('Browser.getWindowForTarget', {
      targetId: opened.id,
    })
    const unseen = await nativeWindowOf(opened, displays)
    // It closed meanwhile.
    if (target !== opened) return
    if (unseen) {
      native = unseen
      polling.continueFor(STILL_MS)
      unseen.onEvent(() => native === unseen && polling.continueFor(STILL_MS))
      unseenId = found.windowId
      keepInReach(unseen.borders())
      unseen.resizeUnseen(normal)
      applyLimits()
      appear()
      return
    }
    windowId = found.windowId
    const { left = 0, top = 0 } = placed ? { left: normal.x, top: normal.y } : found.bounds
    const { width, height } = normal
    await root.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
    normal = { x: left, y: top, width, height }
    if (state === 'normal') bounds = normal
    else enqueue(() => showAs(state))
  }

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

  /** An unseen window comes to the screen when it is to be shown and its page is drawn. */
  const appear = () => {
    const unseen = native
    if (!unseen || !unseenId || !visible || !drawn) return
    // Again, for a window manager that was late with its borders.
    keepInReach(unseen.borders())
    windowId = unseenId
    unseenId = 0
    // Queued: a state that is set right after `show` counts too.
    enqueue(async () => {
      await unseen.appear({ bounds: normal, placed, state, background })
      if (wantsFocus && state !== 'minimized') window.focus()
    })
  }
  const noteDrawn = () => {
    clearTimeout(loadTimer)
    drawn = true
    appear()
    if (ready) return
    ready = true
    events.emit('readyToShow')
  }

  const showAgain = () => {
    if (state === 'minimized') change(beforeMinimize)
    if (visible) return
    visible = true
    appear()
    events.emit('show')
  }

  const window: EngineWindow = {
    id: pageDeps.id,
    page: undefined as unknown as EnginePage,

    show() {
      showAgain()
      window.focus()
    },
    showInactive: showAgain,
    hide() {
      if (!visible) return
      visible = false
      change('minimized')
      events.emit('hide')
    },
    focus() {
      wantsFocus = unseenId !== 0
      if (!wantsFocus) tellPage('Page.bringToFront')
    },
    blur() {},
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
    close(asks = false) {
      if (!target) {
        window.gone()
        return
      }
      if (asks) return tellPage('Page.close')
      closeAsked = true
      // What it is told last may be what it has to save.
      void window.page.handedOver().then(() => {
        // A busy machine takes seconds to close a page.
        tellPage('Runtime.evaluate', { expression: SEND_UNSAVED, silent: true })
        tellPage('Page.close')
      })
    },
    destroy() {
      if (target) send('Target.closeTarget', { targetId: target.id })
      window.gone()
    },

    setBounds(wanted) {
      placed = true
      change('normal')
      const { x: left, y: top, width, height } = wanted
      if (windowId) enqueue(() => setBounds({ left, top, width, height }))
      take({ left, top, width, height, windowState: 'normal' })
    },
    limitSize(width, height, aspect) {
      limits = { width, height, aspect }
      applyLimits()
    },
    setTitle(text) {
      title = text
      applyTitle()
    },
    setBackgroundColor(color) {
      background = color
      applyBackground()
    },
    backgroundColor: () => background,
    flash(on) {
      native?.attention(on).catch(reportHint)
      return native !== undefined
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
    isVisible: () => visible,
    isMinimized: () => state === 'minimized',
    isMaximized: () => state === 'maximized',
    isFullScreen: () => state === 'fullscreen',
    isFocused: () => focused,
    isDestroyed: () => destroyed,
    on: events.on,

    targetId: () => target?.id,
    native: () => native,
    firstLook: () => ({ name, title, backgroundColor: background }),
    async attach(opened, root) {
      target = opened
      browser = root
      opened.onGone((died) => {
        // The browser exits with its last window, at times before it has reported that window closed.
        if (!died || closeAsked) window.gone()
      })
      applyBackground()
      polling.continueFor(Number.POSITIVE_INFINITY)
      loadTimer = setTimeout(noteDrawn, LOAD_MS).unref()
      await Promise.all([place(opened, root), window.page.attach(opened)])
    },
    detach() {
      polling.stop()
      clearTimeout(loadTimer)
      target = undefined
      browser = undefined
      windowId = 0
      unseenId = 0
      drawn = false
      native = undefined
      window.page.detach()
      setFocused(false)
    },
    gone() {
      if (destroyed) return
      window.detach()
      destroyed = true
      window.page.destroy()
      onClosed()
      events.emit('closed')
    },
  }
  const onDeveloperTools = () =>
    void toggleDeveloperTools().catch((error) => console.error('[desktop] инструменты разработчика:', error.message))
  Object.assign(window, { page: createPage({ ...pageDeps, window, onState, onDeveloperTools }) })
  window.page.on('loaded', async () => {
    applyTitle()
    // Or the mouse's back button, or a swipe, would lead to the window's blank first document.
    tellPage('Page.resetNavigationHistory')
    const here = target
    if (!here || drawn) return
    await whenDrawn(here.session)
    if (target === here) noteDrawn()
  })
  return window
}
