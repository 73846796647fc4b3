import { mkdirSync, readFileSync } from 'node:fs'
import { release } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { createEvents, sharedRun, withDeadline } from '#shared/base'
import { type Engine, type FirstLook, startEngine } from './browser/engine.ts'
import { type Helper, openHelper } from './browser/helper.ts'
import { holdInThread } from './browser/hold-thread.ts'
import { browserFolder } from './browser/profile.ts'
import { type HoldWindow, holdWindows } from './browser/x11-hold.ts'
import type { Desktop } from './desktop.ts'
import { createDialogs } from './dialogs/dialogs.ts'
import type { Session } from './protocol/devtools.ts'
import { connectX } from './protocol/x11.ts'
import { createClipboard } from './system/clipboard.ts'
import { ASSUMED_DISPLAY, createDisplays, DISPLAY_LOOK_MS, displayOf } from './system/displays.ts'
import { connectNotifications } from './system/notifications.ts'
import { createPolling } from './system/polling.ts'
import { watchPower } from './system/power.ts'
import { captureScreens } from './system/x11-capture.ts'
import { refuseSilentRead } from './system/x11-clipboard.ts'
import { createGlobalKeys, NO_GLOBAL_KEYS } from './system/x11-keys.ts'
import { pointerOf } from './system/x11-pointer.ts'
import { readScreens } from './system/x11-screens.ts'
import type {
  DesktopOptions,
  DesktopWindow,
  Display,
  Notifications,
  PageMessages,
  WindowHost,
  WindowHostEvents,
  WindowOptions,
} from './types.ts'
import type { WebHost } from './web-types.ts'
import { floatWindow } from './windows/floating.ts'
import { windowIcon } from './windows/icon.ts'
import type { PageQuestion } from './windows/page.ts'
import { pageScript } from './windows/page-script.ts'
import { createWindow, type EngineWindow, windowName } from './windows/window.ts'
import { isTiling } from './windows/x11-windows.ts'

/**
 * A display may be started again, and a browser that is being updated is missing for seconds: with these growing pauses
 * the tries take a little more than a minute. One that goes on dying after them is broken.
 */
const REVIVALS = 11
const REVIVAL_WINDOW_MS = 120_000
const REVIVAL_STEP_MS = 300
const REVIVAL_LONGEST_STEP_MS = 10_000

/** A window does not wait longer for the sizes of the screens. */
const SCREENS_MS = 500

const NO_BRIDGE = 'const bridge = { installBridge() {} }'
const NO_MESSAGES: PageMessages = {
  request: () => Promise.reject(new Error('This window has no bridge')),
  message() {},
  ask() {},
  streamOf: () => undefined,
}

const hasDisplay = () =>
  process.env.YELTO_HEADLESS !== '1' &&
  (process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY))

/** On macOS there may be an X server too, which shows X11 programs only. */
const hasX = () => process.platform === 'linux' && Boolean(process.env.DISPLAY)

/** "10.0.22631" on Windows. */
const windowsBuild = () => (process.platform === 'win32' ? Number(release().split('.')[2]) || 0 : 0)

/** The screens before the first window, when the browser does not tell of them yet. */
async function firstDisplays(visible: boolean): Promise<Display[]> {
  if (visible && hasX()) {
    try {
      return await readScreens()
    } catch (error) {
      console.error('[desktop] экраны:', (error as Error).message)
    }
  }
  return [ASSUMED_DISPLAY]
}

/** Starts the program that draws our windows; when it dies, every window comes back as it was. */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const { userData, pages, bridgeScript, firstWindow, onLaunch } = options
  /** Known by the time the first window is made. */
  const messages = () => options.messages
  const visible = hasDisplay()
  if (!visible) console.log('Экрана нет: YeltoCode работает без видимых окон.')
  const dataFolder = browserFolder(userData)
  mkdirSync(dataFolder, { recursive: true })

  const events = createEvents<WindowHostEvents>('desktop')
  const windows: EngineWindow[] = []
  /** Windows that show one web view each; the application does not count them as its own. */
  const webWindows = new Set<EngineWindow>()
  let lastId = 0
  let closing = false
  let deaths: number[] = []
  let reviving = false

  const values = { platform: process.platform, windowsBuild: windowsBuild() }
  const script = pageScript(readFileSync(bridgeScript, 'utf8'), values)

  // Before the browser starts: its first window is held like all others. Without an X server none is.
  const x = visible && hasX() ? await connectX().catch(() => undefined) : undefined
  const holdLater: HoldWindow = x ? holdWindows(x) : () => async () => undefined
  let holdFirst = x && options.holdScript ? holdInThread(options.holdScript, x) : undefined
  const holdWindow: HoldWindow = (mark) => {
    const hold = holdFirst ?? holdLater
    holdFirst = undefined
    return hold(mark)
  }
  const endClipboardWait = async (isOver: () => boolean) => {
    const known = windows.map((window) => window.native()).find(Boolean)
    if (!x || !known) return false
    return refuseSilentRead(known.id, isOver).catch((error) => {
      console.error('[clipboard]', error.message)
      return false
    })
  }

  const start = (first?: FirstLook) =>
    startEngine({ dataFolder, visible, first, holdWindow, onLaunch, onExit, onStray })
  const first = firstWindow && { ...firstWindow, name: windowName(1) }

  let opened: Promise<Helper> | undefined
  const forgetHelper = () => {
    opened = undefined
  }
  /** Works once the first window has opened. Only the clipboard needs it: most starts go without. */
  const helper = () => {
    opened ??= currentEngine()
      .then((engine) => openHelper(engine, forgetHelper))
      .catch((error) => {
        forgetHelper()
        throw error
      })
    return opened
  }

  const open = async (window: EngineWindow) => {
    const engine = await currentEngine()
    if (window.isDestroyed()) return
    const look = window.firstLook()
    const target = await engine.open(look.name === first?.name ? first : look)
    // Windows and macOS tell of their screens only through a window, and the window is to fit on one.
    if (process.platform !== 'linux') {
      await withDeadline(learnScreens(target.session), SCREENS_MS, () => {}).catch(() => {}) // it is asked again later
    }
    if (window.isDestroyed()) await engine.devtools.send('Target.closeTarget', { targetId: target.id })
    else await window.attach(target, engine.devtools)
  }
  const openSafely = (window: EngineWindow) =>
    open(window).catch((error) => {
      // A browser that died meanwhile opens all windows again when it is back.
      if (!closing) console.error('[desktop] окно:', error.message)
    })

  /** A page asked for a window of its own in a way that its script could not catch. */
  const onStray = (url: string, openerId: string | undefined) => {
    const opener = windows.find((window) => window.targetId() === openerId) ?? windows[0]
    if (url) opener?.page.emit('leaving', url)
  }

  const onExit = (details: { code: number | null; signal: string | null }) => {
    if (closing) return
    if (reviving) {
      // It has failed to come back; whoever tries it knows.
      events.emit('helperGone', { type: 'browser', ...details })
      return
    }
    forgetHelper()
    // A browser ends by itself with its last window. That is no death, and mostly the application is quitting.
    if (details.code === 0 && windows.length === 0) {
      running = undefined
      return
    }
    events.emit('helperGone', { type: 'browser', ...details })
    for (const window of [...windows, ...webWindows]) window.detach()
    running = revive()
    running
      .then(() => Promise.all([...windows, ...webWindows].map(openSafely)))
      .catch((error) => {
        if (closing) return
        console.error('[desktop] окна не вернуть:', error.message)
        events.emit('lost')
      })
  }
  const revive = async (): Promise<Engine> => {
    reviving = true
    for (;;) {
      const now = performance.now()
      deaths = [...deaths.filter((at) => now - at < REVIVAL_WINDOW_MS), now]
      if (deaths.length > REVIVALS) throw new Error('Браузер, который рисует окна, раз за разом завершается.')
      await sleep(Math.min(REVIVAL_STEP_MS * (2 ** (deaths.length - 1) - 1), REVIVAL_LONGEST_STEP_MS))
      try {
        const engine = await start()
        reviving = false
        return engine
      } catch (error) {
        if (closing) throw error
        console.error('[desktop] окна пока не вернуть:', (error as Error).message)
      }
    }
  }

  let running: Promise<Engine> | undefined = start(first)
  const currentEngine = () => {
    running ??= start()
    return running
  }
  // Drawn while the browser starts, so that the first window need not wait for it.
  if (x) setImmediate(windowIcon)
  const [screens, tiling] = await Promise.all([
    firstDisplays(visible),
    isTiling(x).catch(() => false), // without an answer it is taken for an ordinary one
    running,
  ])
  const displays = createDisplays(screens)

  const learnScreens = async (session: Session) => {
    const { screenInfos } = await session.send('Emulation.getScreenInfos')
    displays.set(screenInfos.map(displayOf))
  }
  const lookAtScreens = async () => {
    if (closing || windows.length === 0) return
    try {
      // The browser answers for its page, which notices nothing. The helper would cost each start two processes.
      const page = windows.map((window) => window.page.connection()).find(Boolean)
      if (page) await learnScreens(page.session)
    } catch {
      // No window stands yet, or the browser is on its way back.
    }
  }
  const looking = createPolling(lookAtScreens, DISPLAY_LOOK_MS)
  // With X11 no screen or work area changes without an event of the root window; the browser may hear of it after us.
  const watchScreens = () => looking.continueFor(x ? DISPLAY_LOOK_MS : Number.POSITIVE_INFINITY)
  x?.onEvent(watchScreens)
  watchScreens()

  const dialogs = createDialogs({
    engine: currentEngine,
    displays,
    pages,
    sessionOf: (owner) => windows.find((window) => window === owner)?.page.connection()?.session,
    nativeOf: (owner) => [...windows, ...webWindows].find((window) => window === owner)?.native(),
  })

  const answerPage = async (question: PageQuestion, signal: AbortSignal, window: DesktopWindow) => {
    const { type, message, defaultPrompt } = question
    if (type === 'prompt') {
      const promptText = await dialogs.prompt(message, defaultPrompt ?? '', window, signal)
      return { accept: promptText !== undefined, promptText }
    }
    const buttons = type === 'alert' ? ['ОК'] : ['ОК', 'Отмена']
    const box = { type: type === 'alert' ? 'info' : 'question', title: 'YeltoCode', message, buttons } as const
    return { accept: (await dialogs.message({ ...box, signal }, window)) === 0 }
  }

  const host: WindowHost = {
    create(options) {
      const window: EngineWindow = createWindow({
        id: ++lastId,
        options,
        pages,
        script,
        messages: messages(),
        onQuestion: (question, signal) => answerPage(question, signal, window),
        onFocus: () => events.emit('focusChanged', host.focused()),
        // A paste into a text field stops the page until the clipboard's owner has answered.
        onStalled: endClipboardWait,
        displays,
        onClosed: () => void windows.splice(windows.indexOf(window), 1),
      })
      if (options.floating) floatWindow(window, () => displays.primary().scaleFactor)
      windows.push(window)
      window.on('closed', () => {
        if (windows.length === 0) events.emit('allClosed')
      })
      void openSafely(window)
      return window
    },
    list: () => [...windows],
    focused: () => windows.find((window) => window.isFocused()),
    isTiling: () => tiling,
    on: events.on,
  }

  // The notice server may be slow to start; the application does not wait for it.
  let notifications: Notifications | undefined
  const connectNotices = sharedRun(async () => {
    notifications = await connectNotifications()
  })
  void connectNotices()

  const createWebWindow = (options: WindowOptions) => {
    const window: EngineWindow = createWindow({
      id: ++lastId,
      options,
      pages,
      script: pageScript(NO_BRIDGE, values),
      messages: NO_MESSAGES,
      onQuestion: async () => ({ accept: false }),
      onFocus() {},
      onStalled() {},
      displays,
      onClosed: () => void webWindows.delete(window),
    })
    webWindows.add(window)
    void openSafely(window)
    return window
  }
  const clipboard = createClipboard(helper, endClipboardWait)
  // Under Wayland an X server shows and hears X11 programs only.
  const wholeScreen = process.env.WAYLAND_DISPLAY ? undefined : x
  const globalKeys = wholeScreen ? createGlobalKeys() : NO_GLOBAL_KEYS
  let web: Promise<WebHost> | undefined

  return {
    visible,
    windows: host,
    web() {
      web ??= import('./web/host.ts').then(({ createWebHost }) =>
        createWebHost({ userData, displays, clipboard, createWindow: createWebWindow }),
      )
      return web
    },
    displays,
    dialogs,
    clipboard,
    notifications: {
      supported() {
        const isThere = notifications?.supported() ?? false
        // The server may have started since: then the next notice reaches it.
        if (!isThere) void connectNotices()
        return isThere
      },
      show: (notice, onClick) => notifications?.show(notice, onClick),
    },
    power: watchPower(host),
    screen: wholeScreen && {
      capture: () => captureScreens(displays.list()),
      pointer: () => pointerOf(wholeScreen, displays.primary().scaleFactor),
    },
    globalKeys,
    async graphicsRenderer() {
      const { gpu } = await (await currentEngine()).devtools.send('SystemInfo.getInfo')
      return gpu.auxAttributes?.glRenderer
    },
    async close() {
      closing = true
      looking.stop()
      await Promise.all([web?.then((host) => host.close()), running?.then((engine) => engine.close())])
      globalKeys.close()
      x?.close()
    },
  }
}
