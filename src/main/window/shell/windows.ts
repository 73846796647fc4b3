import type { DesktopWindow, Dialogs, Displays, Rect, WindowHost } from '#desktop'
import type { JsonStore } from '#shared/platform'
import { isTimingWarning } from '#shared/programs/terminals'
import type { LogCrash } from './crash-log.ts'
import { type Chrome, validChrome } from './first-look.ts'
import type { Hotfix } from './hotfix.ts'
import type { Pages } from './pages.ts'
import { type AtWork, questionsAboutDisk, questionsAboutWork } from './questions-at-end.ts'
import { attachRecovery } from './recovery.ts'
import { createUnsavedGuard } from './unsaved.ts'
import { attachWindowKeys } from './window-keys.ts'

const MAIN_MINIMUM = { width: 900, height: 600 }
const POPOUT_MINIMUM = { width: 640, height: 480 }
const POPOUT_DEFAULT = { width: 1100, height: 760 }
const POPOUT_LARGEST = { width: 1280, height: 860 }
/** The margin between a pop-out window and the corner of the second display. */
const POPOUT_INSET = 24

export interface SavedMainWindow {
  x?: number
  y?: number
  width: number
  height: number
  maximized: boolean
  fullScreen: boolean
}

export interface SavedPopout {
  workspaceId: string
  maximized: boolean
  bounds?: Rect
}

export interface ScaleOptions {
  enabled(): boolean
  minSize: { width: number; height: number }
  persist: boolean
}

/** Where windows stood, and how their pages shrink with them. */
export interface WindowGeometry {
  loadMain(): SavedMainWindow
  trackMain(window: DesktopWindow): void
  trackPopout(workspaceId: string, window: DesktopWindow): void
  forgetPopout(workspaceId: string): void
  attachScale(window: DesktopWindow, options: ScaleOptions): void
}

export interface WindowsDeps {
  host: WindowHost
  displays: Displays
  dialogs: Dialogs
  pages: Pages
  hotfix: Hotfix
  geometry: WindowGeometry
  colors: JsonStore<Chrome>
  logCrash: LogCrash
  title(): string
  scaleOnShrink(): boolean
  quitting(): boolean
  quit(): void
  atWork: AtWork
  /** What the disk does not take. */
  unwritten(): readonly string[]
  /** The user lets go of what he has not saved. */
  draftsGivenUp(): void
  mac: boolean
  /** Starts unseen: nothing comes to the front and no geometry is kept. */
  background: boolean
}

export interface AppWindows {
  main(): DesktopWindow | undefined
  /** The pop-out in which the user works, else the main window. */
  inUse(): DesktopWindow | undefined
  /**
   * The user works in one of them. A card or a screenshot above another program may have the keyboard instead: whoever
   * writes there is called like one who is away, or the rest of his text would go to what comes forward.
   */
  hasFocus(): boolean
  /** The user has at least one of them on his screen. */
  isSeen(): boolean
  /** True once a main window existed in this process. */
  booted(): boolean
  openMain(): void
  /** Brings the main window to the front, when the same profile is started a second time. */
  raiseMain(): void
  openPopout(workspaceId: string, restored?: SavedPopout): void
  /** Whether it has closed: the user may want to keep it for what he has not saved. `before`: once he has agreed. */
  closePopout(workspaceId: string, before?: (window: DesktopWindow) => Promise<void>): Promise<boolean>
  popoutIds(): string[]
  /** Goes on there with a workspace whose own window has closed; false without a main window. */
  showInMain(workspaceId: string): boolean
  setChromeColors(window: DesktopWindow, colors: { color?: unknown; symbolColor?: unknown }): void
  /** Called with the main window that there is, and with each new one before its page loads. */
  onMainCreated(listener: (window: DesktopWindow) => void): void
}

export function createAppWindows(deps: WindowsDeps): AppWindows {
  const { host, displays, pages, geometry, colors, quitting } = deps
  const popouts = new Map<string, DesktopWindow>()
  /** A busy machine takes seconds to close a window. */
  const closing = new Set<DesktopWindow>()
  const mainListeners: ((window: DesktopWindow) => void)[] = []
  let main: DesktopWindow | undefined
  let booted = false
  let chrome = colors.loadSync()

  const raise = (window: DesktopWindow) => {
    if (window.isMinimized()) window.restore()
    window.show()
    window.focus()
  }

  const all = () => [...(main ? [main] : []), ...popouts.values()]
  const mayClose = createUnsavedGuard(deps.dialogs, all, deps.draftsGivenUp)
  const questionsAtEnd = async () => [
    ...questionsAboutDisk(deps.unwritten()),
    ...(await questionsAboutWork(deps.atWork)),
  ]
  /** Questions about the end that are open, or about to open. */
  let asked = 0
  const mayEnd = async (windows: DesktopWindow[]) => {
    asked++
    try {
      return await mayClose(windows, questionsAtEnd, deps.atWork.mayLeavePages)
    } finally {
      asked--
    }
  }
  const reportClosing = (error: unknown) => console.error('[windows] закрытие:', error)

  const close = (window: DesktopWindow) => {
    closing.add(window)
    window.close()
  }

  /**
   * The application ends with its main window, on macOS too: a click in the Dock reaches the browser and not us, so that
   * nothing would bring a window back. Then the other windows must agree as well, while all are still there.
   */
  const closeIfAllowed = async (window: DesktopWindow) => {
    const ends = window === main
    if (!(await (ends ? mayEnd([window, ...popouts.values()]) : mayClose([window])))) return
    if (ends) deps.quit()
    else close(window)
  }
  /** A main window whose page has crashed closes without a word. */
  const quitIfAllowed = async () => {
    // Who closes the window under the question has answered it. Else a page that never comes up would keep him here.
    const asks = popouts.size === 0 && asked === 0 && (await questionsAtEnd()).length > 0
    // He may have started the application once more meanwhile, and has a window again.
    if (main || quitting()) return
    if (asks) {
      asked++
      // Not before it stands: the browser may end with the last window, and comes back with this one.
      openMain(async (window) => {
        if (quitting()) return
        const stays = await mayEnd([window]).then((may) => !may, reportClosing)
        asked--
        if (!stays) deps.quit()
      })
      return
    }
    // Without a window left nobody could answer, or end the application.
    const allowed = popouts.size === 0 || (await mayEnd([...popouts.values()]).catch(reportClosing))
    if (allowed || popouts.size === 0) deps.quit()
    else if (!quitting()) openMain()
  }

  const equip = (window: DesktopWindow, tag: string) => {
    window.on('closed', () => closing.delete(window))
    window.page.on('closeRefused', () => {
      closing.delete(window)
      void closeIfAllowed(window).catch(reportClosing)
    })
    window.page.on('console', ({ text, source, line }) => {
      if (!isTimingWarning(text)) console.error(tag, text, `(${source}:${line})`)
    })
    attachWindowKeys(window, deps.mac)
    attachRecovery(window, { ...deps, reload: (target) => pages.load(target, pages.kindOf(target)) })
    for (const [event, on] of [
      ['enterFullScreen', true],
      ['leaveFullScreen', false],
    ] as const) {
      window.on(event, () => window.page.send('window:fullscreenChanged', on))
    }
  }

  /** The first display that the main window is not on. */
  const secondWorkArea = (): Rect | undefined => {
    const all = displays.list()
    if (all.length < 2) return
    const here = displays.matching(main?.bounds() ?? displays.primary().bounds)
    return all.find(({ id }) => id !== here.id)?.workArea
  }

  const newPopoutBounds = (): Partial<Rect> & { width: number; height: number } => {
    const area = secondWorkArea()
    if (!area) return POPOUT_DEFAULT
    const within = (side: 'width' | 'height') =>
      Math.max(POPOUT_MINIMUM[side], Math.min(POPOUT_LARGEST[side], area[side] - 2 * POPOUT_INSET))
    return { x: area.x + POPOUT_INSET, y: area.y + POPOUT_INSET, width: within('width'), height: within('height') }
  }

  const popoutIds = () => [...popouts.keys()]

  const openMain = (onReady?: (window: DesktopWindow) => void) => {
    if (main && !main.isDestroyed()) {
      raise(main)
      return
    }
    booted = true
    const { background } = deps
    const saved = background ? undefined : geometry.loadMain()
    const size = saved ?? { width: 1320, height: 860 }
    const scales = !background && deps.scaleOnShrink()
    const window = host.create({
      title: deps.title(),
      backgroundColor: chrome.color,
      ...(saved?.x !== undefined && saved.y !== undefined ? { x: saved.x, y: saved.y } : {}),
      width: size.width,
      height: size.height,
      // Page scale may have left the window smaller than the ordinary minimum.
      minWidth: scales ? Math.min(MAIN_MINIMUM.width, size.width) : MAIN_MINIMUM.width,
      minHeight: scales ? Math.min(MAIN_MINIMUM.height, size.height) : MAIN_MINIMUM.height,
    })
    main = window
    window.on('readyToShow', () => {
      if (background) {
        window.showInactive()
        window.minimize()
        return
      }
      if (saved?.maximized) window.maximize()
      window.show()
      if (saved?.fullScreen) window.setFullScreen(true)
    })
    if (onReady) window.on('readyToShow', () => onReady(window))
    if (!background) geometry.trackMain(window)
    geometry.attachScale(window, {
      enabled: () => !background && deps.scaleOnShrink(),
      minSize: MAIN_MINIMUM,
      persist: true,
    })
    window.on('focus', () => window.flash(false))
    window.page.on('gone', (details) => deps.logCrash('render-process-gone', details))
    window.page.on('loadFailed', ({ code, description }) => deps.logCrash('did-fail-load', { code, desc: description }))
    equip(window, '[renderer]')
    window.on('closed', () => {
      if (main === window) main = undefined
      if (!quitting()) void quitIfAllowed()
    })
    for (const listener of mainListeners) listener(window)
    pages.load(window)
  }

  const showInMain = (workspaceId: string) => {
    if (!main || main.isDestroyed()) return false
    raise(main)
    pages.broadcast('notify:goto', workspaceId)
    return true
  }

  return {
    main: () => main,
    inUse: () => [...popouts.values()].find((window) => window.isFocused()) ?? all()[0],
    hasFocus: () => all().some((window) => window.isFocused()),
    isSeen: () => all().some((window) => !window.isDestroyed() && window.isVisible() && !window.isMinimized()),
    booted: () => booted,
    openMain: () => openMain(),
    raiseMain() {
      if (main && !main.isDestroyed()) raise(main)
      else if (booted) openMain()
    },

    openPopout(workspaceId, restored) {
      const open = popouts.get(workspaceId)
      if (open && !open.isDestroyed()) {
        if (closing.has(open)) open.on('closed', () => showInMain(workspaceId))
        else {
          if (open.isMinimized()) open.restore()
          open.focus()
        }
        return
      }
      const bounds = restored?.bounds ?? newPopoutBounds()
      const scales = deps.scaleOnShrink() && restored?.bounds
      const window = host.create({
        title: deps.title(),
        backgroundColor: chrome.color,
        ...bounds,
        minWidth: scales ? Math.min(POPOUT_MINIMUM.width, bounds.width) : POPOUT_MINIMUM.width,
        minHeight: scales ? Math.min(POPOUT_MINIMUM.height, bounds.height) : POPOUT_MINIMUM.height,
      })
      // One that comes back by itself leaves the keyboard where the user types by now.
      window.on('readyToShow', () => (restored ? window.showInactive() : window.show()))
      if (restored?.maximized) window.maximize()
      geometry.trackPopout(workspaceId, window)
      geometry.attachScale(window, { enabled: deps.scaleOnShrink, minSize: POPOUT_MINIMUM, persist: false })
      window.on('closed', () => {
        // A pop-out open at quit comes back at the next start. When the desktop goes, the main window closes first.
        if (!quitting() && main) geometry.forgetPopout(workspaceId)
        if (popouts.get(workspaceId) === window) popouts.delete(workspaceId)
        pages.broadcast('popouts:changed', popoutIds())
      })
      equip(window, '[popout]')
      popouts.set(workspaceId, window)
      pages.broadcast('popouts:changed', popoutIds())
      pages.load(window, `popout=${encodeURIComponent(workspaceId)}`)
    },
    async closePopout(workspaceId, before) {
      const window = popouts.get(workspaceId)
      if (!window) return true
      if (!(await mayClose([window]))) return false
      await before?.(window)
      if (window.isDestroyed()) return true
      await new Promise<void>((closed) => {
        window.on('closed', closed)
        close(window)
      })
      return true
    },
    popoutIds,
    showInMain,

    setChromeColors(window, reported) {
      if (window.isDestroyed()) return
      const before = chrome
      chrome = validChrome(reported)
      if (chrome.color !== before.color) void colors.keep(chrome)
      window.setBackgroundColor(chrome.color)
    },
    onMainCreated(listener) {
      mainListeners.push(listener)
      if (main) listener(main)
    },
  }
}
