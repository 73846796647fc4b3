import type { DesktopWindow, Displays, Rect, WindowHost } from '#desktop'
import type { AppWindows, Pages } from '#main/window/shell'
import { type FinishNotice, holdsText } from '#shared/programs/notices'
import { clampInt } from '#shared/programs/settings'

const DEFAULT_WIDTH = 400
const MIN_WIDTH = 320
const MAX_WIDTH = 900
const MIN_HEIGHT = 1
/** Between the window and the edges of the work area. */
const MARGIN = 16
/** A page that has not told its size by now still shows its card. */
const FALLBACK_MS = 1500
const FALLBACK_HEIGHT = 150

export interface NoticeWindowDeps {
  host: WindowHost
  displays: Displays
  pages: Pages
  windows: AppWindows
  doNotDisturb(): boolean
  isScreenLocked(): boolean
}

/** The small window in the corner of the screen that shows cards when agents finish. */
export interface NoticeWindow {
  /** The user works in another program or in a card, or has left. */
  isElsewhere(): boolean
  showFinishNotice(notice: FinishNotice): void
  /** Takes away a card that nobody needs any more. */
  dropNotice(id: string): void
  /** The user wants no cards from now on. The one in which he writes stays, and what holds a text of his. */
  clear(): void
  /** The size that the page measured; a height of 0 means no cards, a width of 0 keeps the present width. */
  resizeNotify(height: number, width: number): void
  /** Gives the window the keyboard while a reply is typed in it, and then gives it back. */
  setNotifyInteractive(on: boolean): void
  closeNotify(): void
}

export function createNoticeWindow(deps: NoticeWindowDeps): NoticeWindow {
  const { host, displays, pages, windows, doNotDisturb, isScreenLocked } = deps
  let window: DesktopWindow | undefined
  /** Cards that came before the page could take them. */
  let early: FinishNotice[] | undefined
  let width = DEFAULT_WIDTH
  let sizeReports = 0
  let interactive = false
  let returnFocus: DesktopWindow | undefined
  /** Whatever came since the window last stood empty. */
  let shown: FinishNotice[] = []
  /** Since the last card came, the user has been in the application, where he sees what the cards tell. */
  let hasReturned = false

  const forget = () => {
    window = undefined
    early = undefined
    interactive = false
    returnFocus = undefined
    shown = []
    hasReturned = false
  }

  const boundsFor = (height: number): Rect => {
    const main = windows.main()
    const { workArea } = main && !main.isDestroyed() ? displays.matching(main.bounds()) : displays.primary()
    const size = {
      width: Math.min(width, Math.max(MIN_WIDTH, workArea.width - 2 * MARGIN)),
      height: clampInt(height, MIN_HEIGHT, workArea.height - 2 * MARGIN, FALLBACK_HEIGHT),
    }
    return {
      x: workArea.x + workArea.width - size.width - MARGIN,
      y: workArea.y + workArea.height - size.height - MARGIN,
      ...size,
    }
  }
  const place = (target: DesktopWindow, height: number) => {
    const [now, wanted] = [target.bounds(), boundsFor(height)]
    if ((Object.keys(wanted) as (keyof Rect)[]).some((side) => now[side] !== wanted[side])) target.setBounds(wanted)
  }

  const open = (): DesktopWindow => {
    const opened = host.create({
      title: 'YeltoCode',
      ...boundsFor(MIN_HEIGHT),
      backgroundColor: '#0a0a0a',
      floating: true,
    })
    window = opened
    early = []
    opened.on('closed', () => {
      if (window === opened) forget()
    })
    opened.page.on('navigated', ({ sameDocument }) => {
      if (!sameDocument && window === opened) early ??= []
    })
    opened.page.on('loaded', () => {
      if (window !== opened) return
      const waiting = early ?? []
      early = undefined
      for (const notice of waiting) deliver(opened, notice)
    })
    opened.page.on('gone', ({ reason }) => {
      if (reason !== 'clean-exit') opened.destroy()
    })
    pages.load(opened, 'notify')
    return opened
  }

  const deliver = (target: DesktopWindow, notice: FinishNotice) => {
    hasReturned = false
    const reports = sizeReports
    target.page.send('notify:add', notice)
    setTimeout(() => {
      if (target !== window || target.page.isCrashed() || target.isVisible() || reports !== sizeReports) return
      place(target, FALLBACK_HEIGHT)
      target.showInactive()
    }, FALLBACK_MS).unref()
  }

  const giveFocusBack = (from: DesktopWindow) => {
    if (returnFocus && !returnFocus.isDestroyed() && returnFocus.isVisible()) returnFocus.focus()
    else from.blur()
  }

  const notices: NoticeWindow = {
    isElsewhere() {
      const focused = host.focused()
      return !focused || focused === window || isScreenLocked()
    },

    showFinishNotice(notice) {
      if (!notice.force && (doNotDisturb() || !notices.isElsewhere())) return
      const target = window ?? open()
      shown.push(notice)
      if (early) early.push(notice)
      else deliver(target, notice)
    },

    dropNotice(id) {
      if (early) early = early.filter((notice) => notice.id !== id)
      else window?.page.send('notify:drop', id)
    },

    clear() {
      if (interactive) return
      if (!shown.some(holdsText)) window?.destroy()
      else for (const notice of shown) if (!holdsText(notice)) notices.dropNotice(notice.id)
    },

    resizeNotify(height, desiredWidth) {
      sizeReports++
      if (desiredWidth > 0) width = clampInt(desiredWidth, MIN_WIDTH, MAX_WIDTH, DEFAULT_WIDTH)
      if (!window) return
      if (height > 0) {
        place(window, Math.ceil(height))
        if (!hasReturned) window.showInactive()
        return
      }
      // A page that has just opened reports its empty stack while the first card is on its way.
      if (window.isVisible()) shown = []
      if (interactive && window.isFocused()) giveFocusBack(window)
      window.hide()
      interactive = false
      returnFocus = undefined
    },

    setNotifyInteractive(on) {
      if (!window) return
      if (on) {
        const focused = host.focused()
        // A further click in the card changes nothing about where the user came from.
        if (focused !== window) returnFocus = focused
        interactive = true
        window.showInactive()
        window.focus()
        return
      }
      if (!interactive) return
      if (window.isFocused()) giveFocusBack(window)
      else if (window.isVisible()) return
      interactive = false
      returnFocus = undefined
    },

    closeNotify: () => window?.destroy(),
  }

  windows.onMainCreated((main) => {
    main.on('focus', () => {
      if (interactive || shown.some(({ sticky }) => sticky)) return
      hasReturned = true
      window?.hide()
    })
    main.on('closed', notices.closeNotify)
  })
  return notices
}
