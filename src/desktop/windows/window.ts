import { createEvents } from '#shared/base'
import type { FirstLook, Target } from '../browser/engine.ts'
import type { Session, Tell } from '../protocol/devtools.ts'
import type { DesktopWindow, Displays, WindowEvents, WindowOptions } from '../types.ts'
import { LOAD_MS, whenDrawn } from './drawn.ts'
import { createPage, type EnginePage, type PageDeps, type PageState } from './page.ts'
import { SEND_UNSAVED } from './page-script.ts'
import { createPlacement, reportHint } from './placement.ts'
import type { NativeWindow } from './x11-windows.ts'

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
  const placement = createPlacement({ options, displays, emit: events.emit })
  let target: Target | undefined
  let browser: Session | undefined
  let visible = false
  let focused = false
  let destroyed = false
  let ready = false
  let title = options.title
  let background = options.backgroundColor
  let drawn = false
  /** `focus` was called while the window was unseen. */
  let wantsFocus = false
  let closeAsked = false
  let loadTimer: NodeJS.Timeout | undefined

  const send: Tell = (method, ...params) => {
    browser?.send(method, ...params).catch((error) => {
      if (!destroyed && browser) console.error(`[desktop] ${method}:`, error.message)
    })
  }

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
    if (window.page.zoom() === 1) placement.noteFrame(page.frame)
    setFocused(page.focused)
    void placement.look()
  }

  /** An unseen window comes to the screen when it is to be shown and its page is drawn. */
  const appear = () => {
    if (!visible || !drawn) return
    placement.appear({ background: window.backgroundColor, inactive: !wantsFocus }, () => {
      if (wantsFocus && !window.isMinimized()) window.focus()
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
    if (window.isMinimized()) window.restore()
    if (visible) return
    visible = true
    appear()
    events.emit('show')
  }

  const window: EngineWindow = {
    id: pageDeps.id,
    page: undefined as unknown as EnginePage,
    ...placement.controls,

    show() {
      // Known before it appears, or it would leave the keyboard to another window.
      wantsFocus = placement.isUnseen()
      showAgain()
      window.focus()
    },
    showInactive: showAgain,
    hide() {
      if (!visible) return
      visible = false
      window.minimize()
      events.emit('hide')
    },
    focus() {
      wantsFocus = placement.isUnseen()
      if (!wantsFocus) tellPage('Page.bringToFront')
    },
    blur() {},
    close() {
      if (!target) {
        window.gone()
        return
      }
      closeAsked = true
      // What the page is told last may be what it has to save.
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
      const native = placement.native()
      native?.attention(on).catch(reportHint)
      return native !== undefined
    },

    isVisible: () => visible,
    isFocused: () => focused,
    isDestroyed: () => destroyed,
    on: events.on,

    targetId: () => target?.id,
    native: placement.native,
    firstLook: () => ({ name, title, backgroundColor: background }),
    async attach(opened, root) {
      target = opened
      browser = root
      opened.onGone((died) => {
        // The browser exits with its last window, at times before it has reported that window closed.
        if (!died || closeAsked) window.gone()
      })
      applyBackground()
      loadTimer = setTimeout(noteDrawn, LOAD_MS).unref()
      await Promise.all([placement.attach(opened, root).then(appear), window.page.attach(opened)])
    },
    detach() {
      placement.detach()
      clearTimeout(loadTimer)
      target = undefined
      browser = undefined
      drawn = false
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
  window.page.on('closeRefused', () => {
    closeAsked = false
  })
  window.page.on('loaded', async () => {
    // While it was being loaded, the page did not hear that it is to close.
    if (closeAsked) return window.close()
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
