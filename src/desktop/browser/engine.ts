import { type ChildProcess, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readlinkSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import { withDeadline } from '#shared/base'
import { socketTmpdir } from '#shared/platform'
import { connectDevTools, type DevTools, type Session } from '../protocol/devtools.ts'
import { ASSUMED_SIZE } from '../system/displays.ts'
import { findBrowser, forbidBrowser, passToUsersBrowser } from './browser-program.ts'
import { takeTestPort } from './driver-port.ts'
import { scriptFrames } from './frames.ts'
import { ORIGIN } from './origin.ts'
import { killBrowser, LEAVE_TIMEOUT_MS, noteBrowser, takeProfile } from './profile.ts'
import type { HeldWindow, HoldWindow } from './x11-hold.ts'

/** One of these is there on a PC with a graphics card: of most makers, with NVIDIA's own driver, and in WSL. */
const GPU_DEVICES = ['/dev/dri', '/dev/nvidiactl', '/dev/dxg']

/** Without one the browser would load a driver that computes all on the processor, and then draw without it. */
const isWithoutGpu = () => process.platform === 'linux' && process.arch === 'x64' && !GPU_DEVICES.some(existsSync)

/** For every browser that we start: it asks nothing, shows nothing of its own and calls nobody. */
const QUIET_FLAGS = [
  ...(isWithoutGpu() ? ['--disable-gpu'] : []),
  '--no-first-run',
  '--no-default-browser-check',
  '--noerrdialogs',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-sync',
  '--disable-breakpad',
  // The hang watcher only gathers statistics; it and the memory reclaimer would wake every process every few seconds.
  '--disable-features=Translate,MediaRouter,CalculateNativeWinOcclusion,EnableHangWatcher',
  '--enable-features=PartitionAllocMemoryReclaimer:interval/30s',
  `--disk-cache-size=${256 * 1024 * 1024}`,
  '--deny-permission-prompts',
  '--password-store=basic',
  '--lang=ru',
]

/** Of several flags that name features the browser obeys only the last, so these join the quiet ones. */
export const quietFlags = ({ wanted = [], unwanted = [] }: { wanted?: string[]; unwanted?: string[] }): string[] =>
  QUIET_FLAGS.map((flag) => {
    if (flag.startsWith('--disable-features=')) return [flag, ...unwanted].join()
    return flag.startsWith('--enable-features=') ? [flag, ...wanted].join() : flag
  })

const FLAGS = [
  // Our pages come through the pipe: a process for the network would be started and kept for nothing.
  ...quietFlags({ wanted: ['NetworkServiceInProcess2'] }),
  '--force_high_performance_gpu',
  '--class=YeltoCode',
  // Without this flag, a bar above the first page warns of other flags in this list.
  '--test-type',
  // Our pages need nothing from the network. What the browser itself would ask its maker for at every start stays here:
  // it finds no name, and no proxy that would.
  '--no-proxy-server',
  '--host-resolver-rules=MAP * ~NOTFOUND , EXCLUDE 127.0.0.1',
  '--disable-pinch',
  // Times and dates in fields are as in our texts, also where the browser came without its Russian translation.
  // The other one lets a page keep its frames from taking the keyboard by themselves.
  '--enable-blink-features=LangAttributeAwareFormControlUI,BlockingFocusWithoutUserActivation',
  // Hidden windows go on acknowledging terminal output.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--autoplay-policy=no-user-gesture-required',
  // System voices for pages on Linux. The speech service starts when a page first asks for voices.
  '--enable-speech-dispatcher',
]

export const ENVIRONMENT = {
  // Without API keys Chromium shows an infobar about them above the first page.
  GOOGLE_API_KEY: 'no',
  GOOGLE_DEFAULT_CLIENT_ID: 'no',
  GOOGLE_DEFAULT_CLIENT_SECRET: 'no',
  // The language of the browser's own texts.
  LANGUAGE: 'ru',
}

/** All that a browser says when its administrator lets no program steer it: it goes on, and answers nothing. */
const FORBIDDEN = 'remote debugging is disallowed'

/** A busy machine takes long, and a window that comes later is closed as one that nobody has asked for. */
const OPEN_TIMEOUT_MS = 60_000

export interface Target {
  id: string
  sessionId: string
  /** Nothing has run in the page yet; it waits for `resume`. */
  session: Session
  /** Runs a script in every frame that has a process of its own, which the page's own scripts don't reach. */
  scriptFrames(source: string): Promise<void>
  /** The page's X11 window, held off screen. Undefined without X11, where the window is visible already. */
  held: Promise<HeldWindow | undefined>
  /** A page that is told where to go before it runs need not draw its first document. */
  resume(): Promise<void>
  /** `died`: the whole browser went, not this window alone. */
  onGone(listener: (died: boolean) => void): void
}

/** What a window shows until its page is there. */
export interface FirstLook {
  /** Tells the window from all others that are open. */
  name: string
  title: string
  backgroundColor: string
}

/** The running Chromium process. */
export interface Engine {
  readonly devtools: DevTools
  readonly pid: number
  open(look: FirstLook): Promise<Target>
  /** A page that is never seen and works for the main process. */
  openHelper(): Promise<{ targetId: string; session: Session }>
  close(): Promise<void>
}

export interface EngineOptions {
  dataFolder: string
  visible: boolean
  /** A window that opens with the browser itself, which is quicker; the call of `open` with this look gets it. */
  first?: FirstLook
  holdWindow: HoldWindow
  onLaunch?(): void
  /** The browser ended, whether it was asked to or not. */
  onExit(details: { code: number | null; signal: string | null }): void
  /** A page opened a window of its own; it was closed at once. */
  onStray(url: string, openerId: string | undefined): void
}

interface ComingWindow {
  attached: Promise<Protocol.Target.AttachedToTargetEvent>
  claim: ReturnType<HoldWindow>
}

export const sandboxFlags = () =>
  process.getuid?.() === 0 || process.env.YELTO_NO_SANDBOX === '1' ? ['--no-sandbox', '--test-type'] : []

export async function startEngine(options: EngineOptions): Promise<Engine> {
  const { visible, first, holdWindow, onLaunch, onExit, onStray } = options
  const program = findBrowser()
  const testPort = takeTestPort()
  if (testPort) {
    console.warn(`[desktop] включён YELTO_TEST_PORT=${testPort}: окнами может управлять любой пользователь компьютера`)
  }
  const { dataFolder, release } = await takeProfile(options.dataFolder)
  // The browser makes a window's first WM_CLASS of its address. Other profiles open windows on the same display.
  const profileTag = createHash('sha256').update(dataFolder).digest('hex').slice(0, 8)
  const markOf = ({ name }: FirstLook) => `yelto-${profileTag}-${name}-`
  const addressOf = (look: FirstLook) => firstDocument(look, markOf(look))
  // Nothing that our pages need comes over the session bus, and one that hangs would keep the window from opening.
  const env = { ...process.env, ...ENVIRONMENT, DBUS_SESSION_BUS_ADDRESS: 'disabled:', TMPDIR: socketTmpdir() }
  const flags = [
    ...FLAGS,
    ...sandboxFlags(),
    `--user-data-dir=${dataFolder}`,
    ...(visible ? [] : ['--headless=new', `--screen-info={${ASSUMED_SIZE.width}x${ASSUMED_SIZE.height}}`]),
  ]
  const child: ChildProcess = spawn(
    program,
    [
      ...flags,
      first && visible ? `--app=${addressOf(first)}` : '--no-startup-window',
      '--remote-debugging-pipe=cbor',
      ...(testPort ? [`--remote-debugging-port=${testPort}`] : []),
    ],
    // In a process group of its own: Ctrl+C in the terminal is for the application, which ends the browser itself.
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'], env, detached: true },
  )
  if (child.pid) noteBrowser(dataFolder, child.pid)
  onLaunch?.()
  let isForbidden = false
  const forbidden = new Promise<void>((resolve) => {
    // Read to the end: a full pipe would hold the browser up.
    ;(child.stdio[2] as Readable).on('data', (bytes: Buffer) => {
      if (!bytes.includes(FORBIDDEN)) return
      isForbidden = true
      resolve()
    })
  })
  const goneListeners = new Map<string, (died: boolean) => void>()
  const ended = new Promise<void>((resolve) => {
    child.once('exit', (code, signal) => {
      release()
      resolve()
      for (const gone of goneListeners.values()) gone(true)
      if (!isForbidden) onExit({ code, signal })
    })
  })
  const failed = new Promise<never>((_, reject) => {
    child.once('error', (error) => reject(new Error(`Не удалось запустить ${program}: ${error.message}`)))
    child.once('exit', (code, signal) => reject(new Error(`${program} сразу завершился (${signal ?? `код ${code}`}).`)))
  })
  failed.catch(() => {})

  const devtools = connectDevTools(child.stdio[3] as Writable, child.stdio[4] as Readable)
  /** Windows that were asked for, by the address of their first document. */
  const coming = new Map<string, ComingWindow>()
  const expected = new Map<string, (target: Protocol.Target.AttachedToTargetEvent) => void>()
  const expectWindow = (look: FirstLook) => {
    const url = addressOf(look)
    const attached = new Promise<Protocol.Target.AttachedToTargetEvent>((resolve, reject) => {
      expected.set(url, resolve)
      ended.then(() => reject(new Error('the browser is gone')))
    })
    attached.catch(() => {})
    coming.set(url, { attached, claim: holdWindow(markOf(look)) })
  }
  if (first && visible) expectWindow(first)

  devtools.on('Target.attachedToTarget', (attached) => {
    const { sessionId, targetInfo } = attached
    const take = expected.get(targetInfo.url)
    if (take) {
      expected.delete(targetInfo.url)
      take(attached)
    } else if (targetInfo.url.startsWith('devtools://')) {
      devtools
        .session(sessionId)
        .send('Runtime.runIfWaitingForDebugger')
        .catch(() => {})
    } else if (targetInfo.type === 'page') {
      devtools.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
      devtools.drop(sessionId)
      // Elsewhere than on macOS only our pages open windows here.
      if (process.platform === 'darwin' && !targetInfo.openerId) passToUsersBrowser(program, targetInfo.url)
      else onStray(targetInfo.url, targetInfo.openerId)
    }
  })
  devtools.on('Target.detachedFromTarget', ({ sessionId }) => {
    devtools.drop(sessionId)
    const gone = goneListeners.get(sessionId)
    goneListeners.delete(sessionId)
    gone?.(false)
  })

  const answered = devtools
    .send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
    // The pipe breaks before the exit code is known, which makes the better message.
    .catch(() => failed)
  await Promise.race([answered, forbidden])
  if (isForbidden) {
    if (child.pid) killBrowser(child.pid)
    await ended
    // The next browser's window has the same mark.
    await Promise.all([...coming.values()].map(({ claim }) => claim()))
    forbidBrowser(program)
    return startEngine(options)
  }
  // Not awaited: it is done long before a page needs a permission.
  devtools
    .send('Browser.grantPermissions', {
      origin: ORIGIN,
      permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite', 'audioCapture'],
    })
    .catch((error) => console.error('[desktop] permissions:', error.message))

  const createTarget = (url: string) => {
    devtools.send('Target.createTarget', { url, newWindow: true }).catch(() => {})
  }
  const openVisible = (url: string) => {
    const args = [...flags, `--app=${url}`]
    const startAgain = () => spawn(program, args, { stdio: 'ignore', env }).on('error', () => {})
    if (process.platform === 'win32') startAgain()
    else
      handOver(dataFolder, [program, ...args]).catch(({ code, syscall }: NodeJS.ErrnoException) => {
        // The temporary folder was emptied. A second browser would join this one on its data folder, and bring no window.
        if (code === 'ENOENT' && syscall === 'connect') createTarget(url)
        else startAgain()
      })
  }

  return {
    devtools,
    pid: child.pid ?? 0,

    async open(look) {
      const url = addressOf(look)
      if (!coming.has(url)) {
        expectWindow(look)
        if (visible) openVisible(url)
        else createTarget(url)
      }
      const { attached, claim } = coming.get(url)!
      const { sessionId, targetInfo } = await withDeadline(attached, OPEN_TIMEOUT_MS, () => {
        throw new Error('Окно не открылось.')
      }).finally(() => {
        coming.delete(url)
        expected.delete(url)
      })
      const session = devtools.session(sessionId)
      return {
        id: targetInfo.targetId,
        sessionId,
        session,
        scriptFrames: (source) => scriptFrames(devtools, session, source),
        // Once the browser answers, the X11 window exists (or is closed already), so the wait for it can end.
        held: devtools.send('Browser.getWindowForTarget', { targetId: targetInfo.targetId }).then(claim, claim),
        async resume() {
          await session.send('Runtime.runIfWaitingForDebugger')
        },
        onGone: (listener) => goneListeners.set(sessionId, listener),
      }
    },

    async openHelper() {
      const { targetId } = await devtools.send('Target.createTarget', {
        url: 'about:blank',
        hidden: true,
      })
      const { sessionId } = await devtools.send('Target.attachToTarget', {
        targetId,
        flatten: true,
      })
      return { targetId, session: devtools.session(sessionId) }
    },

    async close() {
      devtools.send('Browser.close').catch(() => {})
      await withDeadline(ended, LEAVE_TIMEOUT_MS, () => child.pid && killBrowser(child.pid))
      await ended
    },
  }
}

/** A data: URL, so that the browser makes no request for it; the mark tells its window from all others. */
function firstDocument({ title, backgroundColor }: FirstLook, mark: string): string {
  const html = `<title>${title.replaceAll('<', '')}</title><body bgcolor="${backgroundColor}"><!--${mark}-->`
  return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`
}

/** Asks the running browser for a window the way a second start of it would, without the half second that one takes. */
function handOver(dataFolder: string, command: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    // Connects to the symlink's target: the link's own path may be too long for a socket.
    const socket = connect(readlinkSync(join(dataFolder, 'SingletonSocket')))
    socket.on('error', reject)
    socket.on('data', (answer) => {
      socket.end()
      if (answer.toString().startsWith('ACK')) resolve()
      else reject(new Error('refused'))
    })
    socket.on('end', () => reject(new Error('no answer')))
    socket.write(['START', process.cwd(), ...command].join('\0'))
  })
}
