import { messageOf } from '#shared/base'
import type { PhoneDevice, PhoneLink } from '#shared/phone'
import { ABSENT, type AndroidDriver, type IosDriver, PhoneError, PhoneStepError } from '../driver.ts'
import type { LiveScreen } from './live-screen.ts'
import type { PhonePrefs } from './prefs.ts'
import type { Wish, Wishes } from './wishes.ts'

/** A connection that broke is tried so many times, after pauses that double; then it waits for the user. */
const MOST_FAILURES = 5
const FIRST_PAUSE_MS = 2000

const ALLOW_DEBUGGING = 'Разрешите отладку'
const ALLOW_DEBUGGING_STEP = `${ALLOW_DEBUGGING} на телефоне: в окне «Разрешить отладку по USB?» нажмите «Разрешить» (отметьте «Всегда»)`
const OFFLINE = 'adb видит телефон, но он не отвечает (offline). Переподключите кабель'

const cancelled = () => new PhoneError('cancelled', 'подключение отменено')

export interface ConnectionDeps {
  id: string
  driver: AndroidDriver | IosDriver
  live: Pick<LiveScreen, 'restart' | 'stop'>
  prefs: PhonePrefs
  wishes: Wishes
  /** Reads what is shown of a phone that has just connected. */
  onConnected(): Promise<void>
  /** Something that the pages show is different. */
  changed(): void
}

/** The connection with one phone: what is shown of it, and all that makes, breaks or renews it. */
export class PhoneConnection implements Pick<PhoneDevice, 'state' | 'links' | 'stage' | 'step' | 'error'> {
  state: PhoneDevice['state'] = 'off'
  /** The ways to the phone that the last scan saw. */
  links: PhoneLink[] = []
  stage?: string
  step?: string
  error?: string

  /** Shared by all who ask for the connection while it is made. */
  private attempt?: Promise<void>
  /** The human's step is to bring the phone back: once a scan sees it, he has done that. */
  private isAbsent = false
  /** False while adb lists an Android phone but can't use it. */
  private takesCommands = true
  /** Runs of the switch to wireless use; the phone may vanish from adb's list meanwhile. */
  private switches = 0
  /** Attempts that have failed since the last good one, or the last that the user asked for. */
  private failures = 0
  /** Before this time no further attempt is made unasked. */
  private retryAt = 0

  constructor(private readonly deps: ConnectionDeps) {}

  /** Not to be touched by a scan: the phone may well be unseen at this moment. */
  get isBusy(): boolean {
    return this.attempt !== undefined || this.switches > 0
  }

  get awaitsPermission(): boolean {
    return this.state === 'human' && this.step?.startsWith(ALLOW_DEBUGGING) === true
  }

  private get wish(): Wish | undefined {
    return this.deps.wishes.get(this.deps.id)
  }

  get isReleased(): boolean {
    return this.wish?.kind === 'released'
  }

  private want(missedAs: string) {
    this.deps.wishes.set(this.deps.id, { kind: 'connected', missedAs })
  }

  /** Ends what the human had to do, or read of an error. */
  private show(state: 'off' | 'connecting' | 'ready') {
    this.state = state
    this.step = undefined
    this.error = undefined
    this.deps.changed()
  }

  private needHuman(step: string, isAbsent = false) {
    this.state = 'human'
    this.step = step
    this.isAbsent = isAbsent
  }

  private fail(reason: string) {
    this.state = 'error'
    this.error = reason
  }

  private noteFailure(error: unknown) {
    if (error instanceof PhoneStepError) this.needHuman(error.step, error.code === ABSENT)
    else this.fail(messageOf(error))
  }

  private async attemptNow(prefer: PhoneLink): Promise<void> {
    const { id, driver, live, prefs, onConnected, changed } = this.deps
    if (!this.wish) this.want('')
    this.show('connecting')
    try {
      await driver.connect(prefer)
      if (this.isReleased) {
        // The user has changed his mind meanwhile, and whoever waits must not go on with the phone.
        await driver.disconnect()
        throw cancelled()
      }
      const { name, model } = driver.info()
      if (model) prefs.keepOwnName(id, name)
      this.want(prefs.nameOf(id) ?? name)
      this.state = 'ready'
      this.failures = 0
      await onConnected()
      live.restart()
    } catch (error) {
      this.retryAt = Date.now() + FIRST_PAUSE_MS * 2 ** this.failures++
      if (this.isReleased) this.state = 'off'
      // While the phone switches to wireless use, the switch tells how it went.
      else if (this.switches === 0) this.noteFailure(error)
      throw error
    } finally {
      this.stage = undefined
      this.attempt = undefined
      changed()
    }
  }

  private async establish(prefer?: PhoneLink): Promise<void> {
    // Whatever is shown of the phone meanwhile, its connection holds.
    if (!this.attempt && this.deps.driver.ready() && !prefer) return this.show('ready')
    this.attempt ??= this.attemptNow(prefer ?? (this.links.includes('usb') ? 'usb' : 'wifi'))
    return this.attempt
  }

  /** At the user's or an agent's request. */
  async connect(prefer?: PhoneLink): Promise<void> {
    this.failures = 0
    // A connection that the user has cancelled takes a moment to end, and only fails whoever joins it.
    const before = this.wish
    if (this.isReleased) await this.attempt?.catch(() => {})
    if (this.isReleased) {
      // The user has cancelled this connection too.
      if (this.wish !== before) throw cancelled()
      this.deps.wishes.forget(this.deps.id)
    }
    return this.establish(prefer)
  }

  /** Connects in the background, unless the user has let go of the phone; the outcome stands in the state. */
  connectUnasked(prefer?: PhoneLink): void {
    if (!this.isReleased) this.establish(prefer).catch(() => {})
  }

  /** A cable that was pulled for a moment, or a phone that restarted, must not cost the user a click. */
  reconnect(): void {
    if (this.wish?.kind !== 'connected' || this.isBusy || this.deps.driver.ready()) return
    if ((this.state === 'human' && !this.isAbsent) || !this.takesCommands) return
    if (this.failures < MOST_FAILURES && Date.now() >= this.retryAt) this.connectUnasked()
  }

  async disconnect(): Promise<void> {
    this.deps.wishes.set(this.deps.id, { kind: 'released' })
    await this.end()
  }

  private async end(): Promise<void> {
    const { id, driver, live, prefs, changed } = this.deps
    live.stop()
    // A switch to wireless use notes it first, and leaves the phone unready until it has ended.
    const isOpen = driver.ready() || this.switches > 0
    const wasWireless = driver.os === 'ios' && isOpen && driver.wirelessInfo().ready
    try {
      await driver.disconnect()
    } finally {
      // WebDriverAgent asks no one on the phone's network for a password, and only a cable can start it again anyway.
      if (wasWireless && this.isReleased) prefs.set('ios', id, { ...prefs.of('ios', id), wireless: false })
      // Whatever could not be tidied up, the phone takes no more commands. The user may want it back by now.
      if (this.isReleased) this.state = 'off'
      changed()
    }
  }

  /**
   * Disconnects a phone that no one has looked at for minutes: an Android phone's screen stays awake as long as it is
   * connected. A user who comes back gets it connected anew.
   */
  async rest(othersWatched: boolean): Promise<void> {
    const { id, driver, wishes, changed } = this.deps
    if (driver.os !== 'android' || !driver.ready() || this.isBusy) return
    if (!this.isReleased) {
      // The user looks at another phone now: the next scan must not connect this one again.
      if (othersWatched) wishes.forget(id)
      // Without a name the phone isn't reported as missing, should its cable be pulled from now on.
      else this.want('')
    }
    await driver.disconnect().catch((error) => console.error('[phone] отключение:', error))
    this.state = 'off'
    changed()
  }

  /** Answers what the user should know. An Android phone has to be connected. */
  async switchToWireless(): Promise<string> {
    const { id, driver, live, wishes, changed } = this.deps
    const isIphone = driver.os === 'ios'
    // An iPhone is set up anew for wireless use, which takes a minute; some can't be reached before.
    if (isIphone) this.show('connecting')
    this.switches++
    if (this.isReleased) wishes.forget(id)
    let message: string
    try {
      message = await driver.enableWireless()
    } catch (error) {
      if (this.isReleased) this.state = 'off'
      // The phone may have refused before anything was changed.
      else if (isIphone && driver.ready()) this.show('ready')
      else if (isIphone) this.noteFailure(error)
      throw error
    } finally {
      this.switches--
      changed()
    }
    if (this.isReleased) {
      // The wish stays the one of that moment: whoever has asked for the phone since then still gets it.
      await this.end()
      return message
    }
    const link = driver.link()
    if (!link || this.state !== 'ready') await this.connect(link ?? undefined)
    // Somebody may have found it ready and asked for its picture in the middle of the switch.
    else live.restart()
    return message
  }

  /** What a running attempt is doing, for the user. */
  noteStage(text: string): void {
    this.stage = text
    this.deps.changed()
  }

  /** The phone was ready and no longer is, though nobody disconnected it. */
  noteLoss(reason: string): void {
    // A running attempt says itself what went wrong, and the next scan makes a new one.
    if (this.attempt) return
    this.fail(reason)
    this.deps.changed()
  }

  /** The human's last input has failed, or has not. */
  noteInput(failure?: string): void {
    if (!failure && !this.error) return
    this.error = failure
    this.deps.changed()
  }

  /** The phone's state in adb's list, as a scan reads it. */
  noteAdbState(adbState: string): void {
    this.takesCommands = adbState === 'device'
    if (this.isBusy) return
    if (adbState === 'unauthorized') {
      this.needHuman(ALLOW_DEBUGGING_STEP)
      this.error = undefined
    } else if (adbState === 'offline') this.fail(OFFLINE)
    else if (this.awaitsPermission || this.error === OFFLINE) this.show('off')
  }
}
