import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '#shared/base'
import type { PhoneFrame, PhoneKey, PhoneLink, PhonePoint, PhoneTouchAction } from '#shared/phone'
import {
  ABSENT,
  type AndroidDriver,
  type AndroidPrefs,
  type AndroidSerials,
  type PhoneApp,
  type PhoneDriver,
  type PhoneDriverDeps,
  PhoneError,
  type PhoneScreen,
  PhoneStepError,
} from '../driver.ts'
import { pngSize } from '../picture-size.ts'
import { androidScreen } from '../screen/android.ts'
import { Adb, type FindTool, quoted } from './adb.ts'
import { isPackage, packageInFront, phoneFacts, type Size, screenSize } from './answers.ts'
import { type Cast, startCast } from './cast.ts'
import { FrameFeed } from './frame-feed.ts'
import { type Input, KEYCODES } from './input.ts'
import { createLiveInput, type LiveInput } from './live-input.ts'
import { resetVideoMsg } from './scrcpy/messages.ts'
import { createShellInput } from './shell-input.ts'
import { readUiDump } from './ui-dump.ts'
import { switchToWifi } from './wireless.ts'

const STATE_MS = 8000
const PROPERTIES_MS = 15_000
const WINDOWS_MS = 10_000
const DOUBLE_TAP_MS = 80
const LONG_PRESS_MS = 900
const SMALLEST_PNG = 100
const PNG_SIGNATURE = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')

const ALLOW_DEBUGGING =
  'Разрешите отладку на телефоне: в окне «Разрешить отладку по USB?» отметьте «Всегда разрешать» и нажмите «Разрешить»'
/** Debian 12, for one, has no such rules of its own. */
const NO_RIGHTS =
  'Linux не пускает adb к телефону: нет правил udev для Android. Установите их («sudo apt install android-sdk-platform-tools-common», в Arch Linux — пакет android-udev) и подключите кабель заново'
const NO_ANSWER =
  'Телефон Android не отвечает adb. Проверьте, что включена «Отладка по USB» (Настройки → Для разработчиков)'

interface AndroidDeps extends PhoneDriverDeps<AndroidPrefs> {
  tools: FindTool
}

/** The work's outcome, unless the signal comes first. The work goes on: others may wait for it too. */
function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  signal.throwIfAborted()
  const aborted = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
  })
  return Promise.race([work, aborted])
}

interface Connection {
  /** Ends it, at whatever step it is. */
  life: AbortController
  opened: Promise<void>
  live?: { via: PhoneLink; cast: Cast; input: LiveInput }
}

const turnedLike = ({ w, h }: Size, picture: Size): Size => {
  const [short, long] = [Math.min(w, h), Math.max(w, h)]
  return picture.w > picture.h ? { w: long, h: short } : { w: short, h: long }
}

/** One Android phone, which adb reaches. Its touch units are the pixels of its screen, as it is held now. */
export class AndroidPhone implements AndroidDriver {
  readonly os = 'android'
  serials: AndroidSerials = {}
  private prefer: PhoneLink = 'usb'
  private connection: Connection | undefined
  private readonly frames = new FrameFeed()
  private facts: ReturnType<PhoneDriver['info']> = { name: 'Android' }
  private screenPixels: Size | undefined
  private touchUnits: Size = { w: 0, h: 0 }

  constructor(
    readonly id: string,
    private readonly deps: AndroidDeps,
  ) {}

  info = () => this.facts
  size = (): Size => this.touchUnits
  ready = (): boolean => this.connection?.live !== undefined
  link = (): PhoneLink | null => this.connection?.live?.via ?? null

  wirelessInfo() {
    const { wireless, ip } = this.deps.prefs()
    return { ip, ready: wireless === true || this.serials.tcp !== undefined }
  }

  async connect(prefer: PhoneLink = 'usb'): Promise<void> {
    this.prefer = prefer
    this.connection ??= this.open()
    await this.connection.opened
  }

  async disconnect(): Promise<void> {
    const { connection } = this
    this.connection = undefined
    // A server that is killed at once may never read that the finger has left.
    await connection?.live?.input.release().catch(() => {})
    connection?.life.abort(new PhoneError('stopped', 'подключение остановлено'))
    await connection?.opened.catch(() => {}) // the caller that asked for the connection hears of it
  }

  private open(): Connection {
    const life = new AbortController()
    const isCurrent = () => this.connection === connection
    const start = async () => {
      try {
        const live = await this.start(life.signal)
        const { ended } = live.cast
        ended.throwIfAborted()
        ended.addEventListener('abort', () => {
          if (!isCurrent()) return
          this.connection = undefined
          this.deps.lost(messageOf(ended.reason))
        })
        connection.live = live
      } catch (error) {
        if (isCurrent()) this.connection = undefined
        life.signal.throwIfAborted()
        throw error
      }
    }
    // The start looks at this record, which has to be there first.
    const connection: Connection = { life, opened: Promise.resolve().then(start) }
    return connection
  }

  private async start(signal: AbortSignal): Promise<NonNullable<Connection['live']>> {
    const { tools, stage } = this.deps
    stage('готовлю adb')
    const adb = this.adb()
    const { stdout, stderr } = await adb.run(['get-state'], { timeoutMs: STATE_MS, signal })
    if (stdout.trim() !== 'device') {
      if (/unauthorized/.test(stdout + stderr)) throw new PhoneStepError(ALLOW_DEBUGGING)
      if (/permissions/.test(stdout + stderr)) throw new PhoneStepError(NO_RIGHTS, ABSENT)
      throw new PhoneStepError(NO_ANSWER, ABSENT)
    }
    const [properties, size] = await Promise.all([
      adb.ask(['getprop'], { timeoutMs: PROPERTIES_MS, signal }),
      adb.ask(['wm', 'size'], { timeoutMs: STATE_MS, signal }),
    ])
    this.facts = phoneFacts(properties)
    this.screenPixels = screenSize(size) ?? this.screenPixels

    stage('запускаю трансляцию экрана (scrcpy)')
    const via: PhoneLink = adb.serial === this.serials.usb ? 'usb' : 'wifi'
    const cast = await startCast(
      {
        adb,
        wireless: via === 'wifi',
        jar: await unlessAborted(tools.ensure('scrcpy'), signal),
        onPacket: (packet) => this.frames.take(packet),
        onSize: (picture) => {
          this.touchUnits = this.screenPixels ? turnedLike(this.screenPixels, picture) : picture
        },
      },
      signal,
    )
    return { via, cast, input: createLiveInput(cast, this.size) }
  }

  /** By the way that was asked for, else by the other one. */
  private adb(): Adb {
    const { usb, tcp } = this.serials
    const serial = this.prefer === 'wifi' ? (tcp ?? usb) : (usb ?? tcp)
    if (!serial) throw new PhoneError('unreachable', 'телефон Android не виден adb')
    return new Adb(this.deps.tools, serial)
  }

  async stream(onFrame: (frame: PhoneFrame) => void): Promise<() => void> {
    this.connection?.live?.cast.send(resetVideoMsg())
    return this.frames.add(onFrame)
  }

  private input(): Input {
    return this.connection?.live?.input ?? createShellInput(this.adb())
  }

  tap = async (x: number, y: number): Promise<void> => this.input().tap(x, y)
  gesture = async (points: PhonePoint[]): Promise<void> => this.input().gesture(points)
  touch = async (action: PhoneTouchAction, x: number, y: number): Promise<void> => this.input().touch(action, x, y)
  scroll = async (x: number, y: number, dx: number, dy: number): Promise<void> => this.input().scroll(x, y, dx, dy)
  text = async (text: string): Promise<void> => this.input().text(text)

  async doubleTap(x: number, y: number): Promise<void> {
    await this.tap(x, y)
    await pause(DOUBLE_TAP_MS)
    await this.tap(x, y)
  }

  longPress(x: number, y: number, ms = LONG_PRESS_MS): Promise<void> {
    return this.gesture([
      { x, y, ms: 0 },
      { x: x + 0.5, y: y + 0.5, ms },
    ])
  }

  async key(name: PhoneKey): Promise<void> {
    const input = this.input()
    const keycode = KEYCODES[name]
    if (keycode !== undefined) await input.press(keycode)
    else if (name === 'unlock') await input.unlock()
    else if (name === 'notifications') await input.notifications()
  }

  async screen(): Promise<PhoneScreen> {
    const known = this.touchUnits.w > 0
    const screen = androidScreen(await readUiDump(this.adb()), known ? this.touchUnits : undefined)
    if (!known) this.touchUnits = { w: screen.w, h: screen.h }
    return screen
  }

  async screenshot(): Promise<{ png: Buffer; scale: number }> {
    const output = await this.adb().bytes(['screencap', '-p'])
    // A phone with several displays, as one that folds, first warns that it takes one of them.
    const start = output.indexOf(PNG_SIGNATURE)
    const png = output.subarray(start)
    if (start < 0 || png.length < SMALLEST_PNG) throw new PhoneError('screencap', 'снимок экрана не получен')
    const { w } = this.touchUnits
    return { png, scale: w ? pngSize(png).w / w : 1 }
  }

  async currentApp(): Promise<string> {
    return packageInFront(await this.adb().ask(['dumpsys', 'window', 'displays'], { timeoutMs: WINDOWS_MS }))
  }

  /** The apps that the user installed. */
  async apps(): Promise<PhoneApp[]> {
    const answer = await this.adb().ask(['pm', 'list', 'packages', '-3'])
    const names = answer.split('\n').map((line) => line.trim().replace(/^package:/, ''))
    return names
      .filter(Boolean)
      .sort()
      .map((name) => ({ id: name, name }))
  }

  /** Also of the system's own, which `apps` leaves out. */
  private hasPackage = async (app: string): Promise<boolean> =>
    isPackage(app) && (await this.adb().ask(['pm', 'path', app])).startsWith('package:')

  async launch(app: string): Promise<void> {
    // "Booking.com" is the name of an app, and looks like a package.
    if (await this.hasPackage(app)) await this.input().launch(app)
    else await this.input().launchNamed(app)
  }

  async terminate(app: string): Promise<void> {
    // The phone would say nothing.
    if (await this.hasPackage(app)) await this.adb().tell('am', 'force-stop', app)
    else throw new PhoneError('app', `на телефоне нет пакета «${app}» (phone_app action=list покажет имена)`)
  }

  openUrl = async (url: string): Promise<void> =>
    this.adb().tell('am', 'start', '-a', 'android.intent.action.VIEW', '-d', quoted(url))

  async enableWireless(): Promise<string> {
    const { tools, prefs, savePrefs } = this.deps
    return switchToWifi({
      adb: this.adb(),
      usb: this.serials.usb ? new Adb(tools, this.serials.usb) : undefined,
      connected: this.serials.tcp !== undefined,
      prefs,
      savePrefs,
      disconnect: () => this.disconnect(),
      onConnected: (serial) => {
        this.serials = { ...this.serials, tcp: serial }
      },
    })
  }
}
