import { setTimeout as sleep } from 'node:timers/promises'
import { createEvents } from '#shared/events'
import type { FirstLook, Target } from '../browser/engine.ts'
import type { Session } from '../protocol/devtools.ts'
import type { DesktopWindow, Rect, WindowEvents, WindowOptions } from '../types.ts'
import { createPage, type EnginePage, type PageDeps, type PageState } from './page.ts'
import type { Frame } from './page-script.ts'
import type { SizeLimits, WindowHints } from './x11-windows.ts'

/** The browser reports no moves; a window that somebody drags is asked for its place this often. */
const LOOK_MS = 500

/** A window manager takes its time over a change; what it shows meanwhile is no news. */
const SETTLE_MS = 300
const SETTLE_STEP_MS = 20

type Show = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

interface BrowserBounds {
  left: number
  top: number
  width: number
  height: number
  windowState: Show
}

export interface WindowDeps extends Omit<PageDeps, 'window' | 'onState' | 'onDeveloperTools'> {
  options: WindowOptions
  onFocus(): void
  onClosed(): void
  /** The free part of the screen on which the rectangle lies. */
  workAreaAt(rect: Rect): Rect
  /** Where there is no such window manager the window does without. */
  findHints(name: string): Promise<WindowHints | undefined>
}

export interface EngineWindow extends DesktopWindow {
  readonly page: EnginePage
  targetId(): string | undefined
  firstLook(): FirstLook
  attach(target: Target, browser: Session): Promise<void>
  /** The browser died: the window waits for `attach`. */
  detach(): void
  /** It is gone from the screen. */
  gone(): void
}

/** Tells the window from all others in its first document. */
export const windowName = (id: number) => `w${id}`

export function createWindow({
  options,
  onFocus,
  onClosed,
  workAreaAt,
  findHints,
  ...pageDeps
}: WindowDeps): EngineWindow {
  const events = createEvents<WindowEvents>('desktop')
  const name = windowName(pageDeps.id)
  let target: Target | undefined
  let browser: Session | undefined
  let windowId = 0
  let bounds: Rect = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height }
  let placed = options.x !== undefined && options.y !== undefined
  let normal = bounds
  /** Known from a page of full size: a reduced one is larger than its window. */
  let frame: Frame = { width: 0, height: 0 }
  let state: Show = 'normal'
  /** State to which a minimised window returns. */
  let beforeMinimize: Show = 'normal'
  let beforeFullScreen: Show = 'normal'
  let visible = false
  let focused = false
  let destroyed = false
  let ready = false
  let title = options.title
  let background = options.backgroundColor
  let limits: SizeLimits = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 }
  let hints: WindowHints | undefined
  let titleBar = 0
  let timer: NodeJS.Timeout | undefined

  const send = (method: string, params: object) => {
    browser?.send(method, params).catch((error) => {
      if (!destroyed && browser) console.error(`[desktop] ${method}:`, error.message)
    })
  }
  const readBounds = async () => {
    const answer = await browser?.send<{ bounds: BrowserBounds }>('Browser.getWindowBounds', { windowId })
    return answer?.bounds
  }
  const setBounds = async (wanted: Partial<BrowserBounds>) => {
    if (windowId) await browser?.send('Browser.setWindowBounds', { windowId, bounds: wanted })
  }

  /** Own changes run one after another; until the last has settled nobody asks where the window stands. */
  let changes = Promise.resolve()
  let changing = 0
  const enqueue = (change: () => Promise<unknown>) => {
    changing++
    changes = changes
      .then(change)
      .then(() => sleep(SETTLE_MS, undefined, { ref: false }))
      .catch((error) => {
        // Without a browser the window gets its place and state when it is back.
        if (windowId) console.error('[desktop] window:', error.message)
      })
      .then(() => {
        changing--
        void look()
      })
  }

  /** The browser leads from one special state to another only by way of the normal one. */
  const showAs = async (next: Show) => {
    if ((await readBounds())?.windowState === next) return
    await setBounds({ windowState: 'normal' })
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

  const become = (next: Show) => {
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
  const change = (next: Show) => {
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
      if (found && changing === 0) take(found)
    } catch {
      // The window is closing; its end is reported apart.
    }
  }

  const reportHint = (error: Error) => console.error('[desktop] window manager:', error.message)
  const applyLimits = () => void hints?.limitSize(limits).catch(reportHint)
  /** A page that has gone meanwhile needs neither title nor colour. */
  const tellPage = (method: string, params: object) => void target?.session.send(method, params).catch(() => {})
  const applyTitle = () =>
    tellPage('Runtime.evaluate', { expression: `document.title = ${JSON.stringify(title)}`, silent: true })
  /** Stands where the page has not drawn yet. */
  const applyBackground = () => {
    const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(background.slice(at, at + 2), 16))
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
    toolsId = (await browser?.send<{ targetId: string }>('Target.openDevTools', { targetId: target?.id }))?.targetId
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

  /** Gives a window that has just opened its place and state. */
  const place = async (opened: Target, root: Session) => {
    const found = await root.send<{ windowId: number; bounds: BrowserBounds }>('Browser.getWindowForTarget', {
      targetId: opened.id,
    })
    windowId = found.windowId
    const { left, top } = placed ? { left: normal.x, top: normal.y } : found.bounds
    const { width, height } = normal
    await root.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
    normal = { x: left, y: top, width, height }
    if (state === 'normal') bounds = normal
    else enqueue(() => showAs(state))
  }

  /** The place of a window is that of its content: a title bar above the screen's edge could not be taken hold of. */
  const keepInReach = async () => {
    if (!hints) return
    const area = workAreaAt(bounds)
    titleBar = await hints.titleBar()
    if (state !== 'normal') return
    // A window made for a larger screen has its buttons and last lines beyond the edge.
    const width = Math.max(limits.width, Math.min(bounds.width, area.width))
    const height = Math.max(limits.height, Math.min(bounds.height, area.height - titleBar))
    const x = width < bounds.width ? area.x : bounds.x
    const y = height < bounds.height ? area.y + titleBar : Math.max(bounds.y, area.y + titleBar)
    const fits = width === bounds.width && height === bounds.height && y === bounds.y
    if (!fits) window.setBounds({ x, y, width, height })
  }

  const showAgain = () => {
    if (state === 'minimized') change(beforeMinimize)
    if (visible) return
    visible = true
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
    focus: () => void target?.session.send('Page.bringToFront').catch(() => {}),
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
    close() {
      if (!target) {
        window.gone()
        return
      }
      // A busy machine takes seconds to close a page: its last changes are asked for first.
      tellPage('Runtime.evaluate', { expression: 'dispatchEvent(new PageTransitionEvent("pagehide"))', silent: true })
      tellPage('Page.close', {})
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
      hints?.attention(on).catch(reportHint)
      return hints !== undefined
    },

    bounds: () => bounds,
    normalBounds: () => normal,
    contentSize: () =>
      state === 'fullscreen' ? bounds : { width: bounds.width - frame.width, height: bounds.height - frame.height },
    titleBarHeight: () => titleBar,
    isVisible: () => visible,
    isMinimized: () => state === 'minimized',
    isMaximized: () => state === 'maximized',
    isFullScreen: () => state === 'fullscreen',
    isFocused: () => focused,
    isDestroyed: () => destroyed,
    on: events.on,

    targetId: () => target?.id,
    firstLook: () => ({ name, title, backgroundColor: background }),
    async attach(opened, root) {
      target = opened
      browser = root
      opened.onGone((died) => {
        if (!died) window.gone()
      })
      applyBackground()
      await Promise.all([place(opened, root), window.page.attach(opened)])
      const found = await findHints(name)
      // It closed while the window manager was asked.
      if (browser !== root) return
      hints = found
      timer = setInterval(look, LOOK_MS)
      timer.unref()
      if (limits.width > 0) applyLimits()
      await keepInReach()
    },
    detach() {
      clearInterval(timer)
      target = undefined
      browser = undefined
      windowId = 0
      hints = undefined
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
    void toggleDeveloperTools().catch((error) => console.error('[desktop] developer tools:', error.message))
  Object.assign(window, { page: createPage({ ...pageDeps, window, onState, onDeveloperTools }) })
  window.page.on('loaded', () => {
    applyTitle()
    if (ready) return
    ready = true
    events.emit('readyToShow')
  })
  return window
}
