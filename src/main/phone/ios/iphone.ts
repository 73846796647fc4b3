import type { PhoneFrame, PhoneKey, PhonePoint } from '#shared/phone'
import { type IosDriver, type PhoneApp, PhoneError, type PhoneScreen } from '../driver.ts'
import { jpegSize, pngSize } from '../picture-size.ts'
import { type IosElement, iosScreen, parseIosXml } from '../screen/ios.ts'
import { IosConnection } from './connection.ts'
import { bundleOf } from './control/app-names.ts'
import { pressKey } from './control/keys.ts'
import { streamSettings, watchScreen } from './control/live-screen.ts'
import { scrollDrags } from './control/scroll.ts'
import { MJPEG_PORT } from './wda.ts'

const GESTURE_HOLD_MS = 40
const APPS_MS = 120_000
const LAUNCH_MS = 60_000
/** Until the phone has told its size. */
const USUAL_SIZE = { w: 393, h: 852 }

const isLying = ({ w, h }: { w: number; h: number }): boolean => w > h

/** One iPhone. Everything but the app list goes through the WebDriverAgent on it. */
export class IosPhone extends IosConnection implements IosDriver {
  readonly os = 'ios'
  /** The last picture of the stream was wider than high. */
  #pictureLies: boolean | undefined
  #appsCache: { apps: PhoneApp[]; at: number } | undefined

  tap(x: number, y: number): Promise<void> {
    return this.guard((wda) => wda.tap(x, y))
  }

  doubleTap(x: number, y: number): Promise<void> {
    return this.guard((wda) => wda.doubleTap(x, y))
  }

  longPress(x: number, y: number, ms = 900): Promise<void> {
    return this.guard((wda) => wda.longPress(x, y, ms))
  }

  gesture(points: PhonePoint[]): Promise<void> {
    return this.guard((wda) => wda.gesture(points, GESTURE_HOLD_MS))
  }

  scroll(x: number, y: number, dx: number, dy: number): Promise<void> {
    return this.guard(async (wda) => {
      for (const drag of scrollDrags(this.#knownSize(), { x, y }, dx, dy)) await wda.gesture(drag, 0)
    })
  }

  text(text: string): Promise<void> {
    return this.guard((wda) => wda.keys(text))
  }

  key(name: PhoneKey): Promise<void> {
    return this.guard((wda) => pressKey(wda, name, this.#knownSize()))
  }

  #knownSize() {
    return this.dims.w ? this.dims : USUAL_SIZE
  }

  async screen({ exact = false }: { exact?: boolean } = {}): Promise<PhoneScreen> {
    const tree = exact ? null : await this.#fastTree()
    if (tree) {
      const { width = 0, height = 0 } = tree.rect ?? {}
      if (width && height) this.dims = { w: width, h: height }
      return iosScreen(tree, tree.bundleId ?? '', this.dims)
    }
    return this.guard(async (wda) => {
      const [app, size] = await Promise.all([wda.activeApp().catch(() => ''), wda.windowSize().catch(() => this.dims)])
      if (size.w) this.dims = size
      const slow = (await wda.source()) as unknown as IosElement
      return iosScreen(slow, app || slow.name || slow.label || '', this.dims)
    })
  }

  async #fastTree(): Promise<IosElement | null> {
    try {
      return parseIosXml(await this.guard((wda) => wda.sourceXml()))
    } catch (error) {
      if (error instanceof PhoneError) throw error
      return null
    }
  }

  async screenshot(): Promise<{ png: Buffer; scale: number }> {
    const png = await this.guard((wda) => wda.screenshot())
    const { w, h } = pngSize(png)
    if (isLying({ w, h }) !== isLying(this.dims)) await this.#learnSize()
    return { png, scale: w && this.dims.w ? w / this.dims.w : this.scale }
  }

  async #learnSize(): Promise<void> {
    const size = await this.wda.windowSize().catch(() => this.dims)
    if (size.w) this.dims = size
  }

  /** The picture turns with the phone, and every touch from then on is meant for the turned one. */
  #followTurns(frame: PhoneFrame): void {
    const size = jpegSize(frame.data)
    if (!size) return
    const lies = isLying(size)
    const before = this.#pictureLies ?? isLying(this.dims)
    this.#pictureLies = lies
    if (lies === before) return
    const { w, h } = this.dims
    if (lies !== isLying(this.dims)) this.dims = { w: h, h: w }
    void this.#learnSize()
  }

  async stream(onFrame: (frame: PhoneFrame) => void, { fps }: { fps: number }): Promise<() => void> {
    // The picture comes all the same, only larger or smaller.
    await this.wda.mjpeg(streamSettings(fps, this.reach.via)).catch(() => {})
    const follow = (frame: PhoneFrame) => {
      this.#followTurns(frame)
      onFrame(frame)
    }
    return watchScreen({ open: () => this.open(MJPEG_PORT), onFrame: follow, onFailure: () => this.checkLink() })
  }

  currentApp(): Promise<string> {
    return this.guard((wda) => wda.activeApp())
  }

  /** All apps, the system's included; none when the phone doesn't tell. */
  async apps(): Promise<PhoneApp[]> {
    const cached = this.#appsCache
    if (cached && Date.now() - cached.at < APPS_MS) return cached.apps
    try {
      const apps = await this.goIos.listApps(true)
      this.#appsCache = { apps, at: Date.now() }
      return apps
    } catch {
      return []
    }
  }

  async launch(appId: string): Promise<void> {
    const bundle = bundleOf(appId)
    if (await this.#launchByCable(bundle)) return
    await this.guard((wda) => wda.launch(bundle))
  }

  /** Faster than through WebDriverAgent. A name with a dash in front would be an option of go-ios. */
  async #launchByCable(bundle: string): Promise<boolean> {
    if (bundle.startsWith('-') || !(await this.reach.muxEntry())) return false
    return this.goIos.ios(['launch', bundle], LAUNCH_MS).then(
      ({ code }) => code === 0,
      () => false,
    )
  }

  terminate(appId: string): Promise<void> {
    return this.guard((wda) => wda.terminate(bundleOf(appId)))
  }

  openUrl(url: string): Promise<void> {
    return this.guard((wda) => wda.openUrl(url))
  }
}
