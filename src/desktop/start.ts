import { mkdirSync, readFileSync } from 'node:fs'
import { release } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { createEvents } from '#shared/events'
import { type FirstLook, startEngine, windowMark } from './browser/engine.ts'
import { readRenderer } from './browser/graphics.ts'
import { type Helper, openHelper } from './browser/helper.ts'
import { browserFolder } from './browser/profile.ts'
import { createDialogs } from './dialogs/dialogs.ts'
import { createClipboard } from './system/clipboard.ts'
import { ASSUMED_SIZE, createDisplays, DISPLAY_LOOK_MS, displayOf, type ScreenInfo } from './system/displays.ts'
import { connectNotifications } from './system/notifications.ts'
import { watchPower } from './system/power.ts'
import { readScreens } from './system/x11-screens.ts'
import type {
  Desktop,
  DesktopOptions,
  DesktopWindow,
  Display,
  Notifications,
  WindowHost,
  WindowHostEvents,
} from './types.ts'
import { floatWindow } from './windows/floating.ts'
import type { PageQuestion } from './windows/page.ts'
import { pageScript } from './windows/page-script.ts'
import { createWindow, type EngineWindow, windowName } from './windows/window.ts'
import { connectWindowManager } from './windows/x11-windows.ts'

/** A browser that dies more often than this within a minute has lost its display or is broken. */
const REVIVALS = 5
const REVIVAL_WINDOW_MS = 60_000
const REVIVAL_STEP_MS = 300

const hasDisplay = () =>
  process.env.YELTO_HEADLESS !== '1' &&
  (process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY))

/** "10.0.22631" on Windows. */
const windowsBuild = () => (process.platform === 'win32' ? Number(release().split('.')[2]) || 0 : 0)

/** The screens before the first window, when the browser does not tell of them yet. */
async function firstDisplays(visible: boolean): Promise<Display[]> {
  if (visible && process.env.DISPLAY) {
    try {
      return await readScreens()
    } catch (error) {
      console.error('[desktop] displays:', (error as Error).message)
    }
  }
  const bounds = { x: 0, y: 0, ...ASSUMED_SIZE }
  return [{ id: 0, bounds, workArea: bounds, scaleFactor: 1, primary: true }]
}

/** Starts the program that draws our windows; when it dies, every window comes back as it was. */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const { userData, pages, bridgeScript, messages, firstWindow } = options
  const visible = hasDisplay()
  if (!visible) console.log('Экрана нет: YeltoCode работает без видимых окон.')
  const dataFolder = browserFolder(userData)
  mkdirSync(dataFolder, { recursive: true })

  const events = createEvents<WindowHostEvents>('desktop')
  const windows: EngineWindow[] = []
  let lastId = 0
  let closing = false
  let deaths: number[] = []

  const bridgeSource = readFileSync(bridgeScript, 'utf8')
  const script = () =>
    pageScript(bridgeSource, {
      platform: process.platform,
      windowsBuild: windowsBuild(),
      channels: messages.channels(),
    })

  const start = (first?: FirstLook) => startEngine({ dataFolder, visible, first, onExit, onStray })
  const first = firstWindow && { ...firstWindow, name: windowName(1) }

  let opened: Promise<Helper> | undefined
  const forgetHelper = () => {
    opened = undefined
  }
  /** There is one from the first window on. */
  const helper = () => {
    opened ??= running
      .then((engine) => openHelper(engine, forgetHelper))
      .catch((error) => {
        forgetHelper()
        throw error
      })
    return opened
  }

  const open = async (window: EngineWindow) => {
    const engine = await running
    if (window.isDestroyed()) return
    const look = window.firstLook()
    const target = await engine.open(look.name === first?.name ? first : look)
    if (window.isDestroyed()) await engine.devtools.send('Target.closeTarget', { targetId: target.id })
    else await window.attach(target, engine.devtools)
  }
  const openSafely = (window: EngineWindow) =>
    open(window).catch((error) => {
      // A browser that died meanwhile opens all windows again when it is back.
      if (!closing) console.error('[desktop] window:', error.message)
    })

  /** A page asked for a window of its own in a way that its script could not catch. */
  const onStray = (url: string, openerId: string | undefined) => {
    const opener = windows.find((window) => window.targetId() === openerId) ?? windows[0]
    if (url) opener?.page.emit('leaving', url)
  }

  const onExit = (details: { code: number | null; signal: string | null }) => {
    if (closing) return
    events.emit('helperGone', { type: 'browser', ...details })
    for (const window of windows) window.detach()
    forgetHelper()
    const now = Date.now()
    deaths = [...deaths.filter((at) => now - at < REVIVAL_WINDOW_MS), now]
    const revival = revive()
    running = revival
    revival
      .then(() => Promise.all(windows.map(openSafely)))
      .catch((error) => {
        // One that died while it started has its own successor.
        if (running === revival) giveUp(error)
      })
  }
  const revive = async () => {
    if (deaths.length > REVIVALS) throw new Error('Браузер, который рисует окна, раз за разом завершается.')
    await sleep(REVIVAL_STEP_MS * (deaths.length - 1))
    return start()
  }
  /** Nobody can see a window any more: the application hears that all are closed, and ends in order. */
  const giveUp = (error: Error) => {
    if (closing) return
    console.error('[desktop]', error.message)
    for (const window of [...windows]) window.gone()
  }

  let running = start(first)
  const [screens] = await Promise.all([firstDisplays(visible), running])
  const displays = createDisplays(screens)

  const lookAtScreens = async () => {
    if (windows.length === 0) return
    try {
      const { session } = await helper()
      const { screenInfos } = await session.send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')
      displays.set(screenInfos.map(displayOf))
    } catch {
      // No window stands yet, or the browser is on its way back.
    }
  }
  const looking = setInterval(lookAtScreens, DISPLAY_LOOK_MS)
  looking.unref()

  const dialogs = createDialogs({ engine: () => running, displays })

  const answerPage = async (question: PageQuestion, signal: AbortSignal, window: DesktopWindow) => {
    const { type, message, defaultPrompt } = question
    if (type === 'beforeunload') return { accept: true }
    if (type === 'prompt') {
      const promptText = await dialogs.prompt(message, defaultPrompt ?? '', window, signal)
      return { accept: promptText !== undefined, promptText }
    }
    const buttons = type === 'alert' ? ['ОК'] : ['ОК', 'Отмена']
    const box = { type: type === 'alert' ? 'info' : 'question', title: 'YeltoCode', message, buttons } as const
    return { accept: (await dialogs.message({ ...box, signal }, window)) === 0 }
  }

  const windowManager = visible && process.env.DISPLAY ? connectWindowManager() : undefined

  const host: WindowHost = {
    create(options) {
      const window: EngineWindow = createWindow({
        id: ++lastId,
        options,
        pages,
        script,
        messages,
        onQuestion: (question, signal) => answerPage(question, signal, window),
        onFocus: () => events.emit('focusChanged', host.focused()),
        findHints: async (name) => (options.floating ? undefined : (await windowManager)?.hintsOf(windowMark(name))),
        workAreaAt: (rect) => displays.matching(rect).workArea,
        onClosed: () => void windows.splice(windows.indexOf(window), 1),
      })
      if (options.floating) {
        floatWindow(window, {
          catchWindow: async (mark) => (await windowManager)?.catchWindow(mark),
          scale: () => displays.primary().scaleFactor,
        })
      }
      windows.push(window)
      window.on('closed', () => {
        if (windows.length === 0) events.emit('allClosed')
      })
      void openSafely(window)
      return window
    },
    list: () => [...windows],
    focused: () => windows.find((window) => window.isFocused()),
    on: events.on,
  }

  // The notice server may be slow to start; the application does not wait for it.
  let notifications: Notifications | undefined
  connectNotifications().then((connected) => {
    notifications = connected
  })

  return {
    visible,
    windows: host,
    displays,
    dialogs,
    clipboard: createClipboard(helper),
    notifications: {
      supported: () => notifications?.supported() ?? false,
      show: (notice, onClick) => notifications?.show(notice, onClick),
    },
    power: watchPower(),
    graphicsRenderer: async () => (await helper()).run(readRenderer),
    async close() {
      closing = true
      clearInterval(looking)
      const engine = await running
      await engine.close()
      ;(await windowManager)?.close()
    },
  }
}
