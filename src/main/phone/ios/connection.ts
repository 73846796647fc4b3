import { isIPv4, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord, serialQueue, textOrEmpty } from '#shared/base'
import type { PhoneLink } from '#shared/phone'
import { PhoneError, PhoneStepError } from '../driver.ts'
import { createGoIos, type GoIos } from './go-ios.ts'
import { HOTSPOT_IP, Reach } from './reach.ts'
import { createRunState, type RunStateFile } from './set-up/run-state.ts'
import { endRunner } from './set-up/runner.ts'
import type { SetUp, Surroundings } from './set-up/set-up.ts'
import { startWda } from './set-up/start.ts'
import type { IosPhoneDeps } from './types.ts'
import { WDA_PORT, Wda } from './wda.ts'

const INFO_MS = 25_000

const thisComputer: Surroundings = {
  pause: (ms, signal) => sleep(ms, undefined, { signal }).catch(() => signal.throwIfAborted()),
  tunnelPort: 60_105,
}

/** The half of an iPhone's driver that brings the phone to "ready". */
export class IosConnection {
  readonly id: string
  protected wda: Wda
  protected isReady = false
  /** In points. */
  protected dims = { w: 0, h: 0 }
  /** The screen's pixels for one point. */
  protected scale = 3
  protected readonly deps: IosPhoneDeps
  protected readonly reach: Reach
  protected readonly goIos: GoIos
  readonly #surroundings: Surroundings
  readonly #state: RunStateFile
  #meta = { name: 'iPhone', model: '', osVersion: '' }
  #trusted = false
  #connecting = new AbortController()
  /** Two at once would each end the WebDriverAgent that the other starts. */
  readonly #turns = serialQueue()

  constructor(udid: string, deps: IosPhoneDeps, surroundings = thisComputer) {
    this.id = udid
    this.deps = deps
    this.reach = new Reach(udid, deps)
    this.goIos = createGoIos(udid, deps)
    this.wda = this.#newWda()
    this.#state = createRunState(deps.dataDir, udid)
    this.#surroundings = surroundings
  }

  info() {
    return this.#meta
  }

  wirelessInfo() {
    return { ip: this.reach.ip, ready: this.deps.prefs().wireless === true }
  }

  link(): PhoneLink | null {
    return this.isReady ? this.reach.via : null
  }

  ready(): boolean {
    return this.isReady
  }

  size() {
    return this.dims
  }

  async wdaAlive(timeoutMs = 2500): Promise<boolean> {
    return (await this.wda.status(timeoutMs)) !== null
  }

  protected open(port: number): Promise<Socket> {
    return this.reach.open(port)
  }

  /** Runs a command; one that finds no way to the phone leaves the driver to connect again. */
  protected async guard<T>(command: (wda: Wda) => Promise<T>): Promise<T> {
    const { wda } = this
    try {
      return await command(wda)
    } catch (error) {
      if ((error as Partial<PhoneError>).code !== 'unreachable') throw error
      // A client that a newer connect has replaced says nothing about the phone.
      if (wda === this.wda) this.#lose()
      throw new PhoneError('unreachable', 'связь с iPhone потеряна — переподключаю при следующей команде')
    }
  }

  /** For what has failed without being a command: is the phone still there? */
  protected async checkLink(): Promise<void> {
    const { wda } = this
    if (this.isReady && !(await this.wdaAlive()) && wda === this.wda) this.#lose()
  }

  #lose(): void {
    if (!this.isReady) return
    this.isReady = false
    // What still waits for an answer would wait for a minute.
    this.#renewWda()
    this.deps.lost('Связь с iPhone потеряна')
  }

  connect(prefer: PhoneLink = 'usb'): Promise<void> {
    return this.#turns.run(() => this.#connect(prefer))
  }

  async #connect(prefer: PhoneLink): Promise<void> {
    const signal = this.#begin()
    // Open sockets would stay with the old way.
    if (prefer !== this.reach.prefer) this.#renewWda()
    this.reach.prefer = prefer
    this.deps.stage('ищу WebDriverAgent на телефоне')
    if (!(await this.wdaAlive())) {
      signal.throwIfAborted()
      this.isReady = false
      this.#renewWda()
      await this.#startWda(signal)
    }
    await this.#afterReady(signal)
  }

  /** Also ends a connect that is under way. */
  async disconnect(): Promise<void> {
    const wasReady = this.isReady
    this.#cancel()
    this.isReady = false
    try {
      // It may outlive what has started it, and whoever is in the phone's network could go on using it.
      if (wasReady && (await this.#state.load()).wdaPid) await this.wda.shutDown()
      await endRunner({ udid: this.id, state: this.#state })
    } finally {
      this.#renewWda()
      this.reach.via = null
    }
  }

  /** Lets WebDriverAgent listen on the phone's network, and answers what the user should know. */
  enableWireless(): Promise<string> {
    // Phones that refuse the cable would hold it up for a minute.
    this.#cancel()
    return this.#turns.run(() => this.#enableWireless())
  }

  async #enableWireless(): Promise<string> {
    this.deps.savePrefs({ ...this.deps.prefs(), wireless: true })
    // What was started once may have ended: the phone was off, or the signature has expired.
    if ((await this.#state.load()).bind !== 'all' || !(await this.wdaAlive())) {
      if (!(await this.reach.muxEntry())) {
        throw new PhoneStepError('Подключите iPhone кабелем один раз, чтобы перевести управление в режим «без провода»')
      }
      this.isReady = false
      const signal = this.#begin()
      await this.#startWda(signal)
      await this.#afterReady(signal)
    }
    const open = 'WebDriverAgent не спрашивает пароль: пока он запущен, телефоном может управлять любой в этой сети'
    const { ip } = this.reach
    if (!ip) {
      return `Готово, но IP телефона не определился — подключите iPhone к той же сети Wi-Fi, что и компьютер. ${open}`
    }
    const wifi = (await this.reach.isInNetwork(ip))
      ? `Готово: телефон доступен по Wi-Fi (${ip}). Кабель можно отключить — пока телефон в этой сети и WebDriverAgent запущен`
      : `Управление без провода включено, но по Wi-Fi (${ip}) компьютер до телефона не достаёт. Подключите их к одной сети, прежде чем отключать кабель`
    const hotspot = `включите на iPhone «Режим модема», подключите к нему компьютер по Bluetooth — адрес ${HOTSPOT_IP} проверяется сам`
    return `${wifi}. Через Bluetooth: ${hotspot}. ${open}`
  }

  async #startWda(signal: AbortSignal): Promise<void> {
    try {
      await startWda(this.#setUp(signal))
    } catch (error) {
      // The programs that it asks end with the signal, and their silence would be taken for the phone's.
      signal.throwIfAborted()
      throw error
    }
  }

  #cancel(): void {
    this.#connecting.abort(new PhoneError('cancelled', 'подключение отменено'))
  }

  #begin(): AbortSignal {
    this.#connecting = new AbortController()
    return this.#connecting.signal
  }

  #newWda(): Wda {
    return new Wda(() => this.open(WDA_PORT))
  }

  #renewWda(): void {
    this.wda.destroy()
    this.wda = this.#newWda()
  }

  #setUp(signal: AbortSignal): SetUp {
    const goIos = createGoIos(this.id, this.deps, signal)
    return {
      ...this.deps,
      ...this.#surroundings,
      udid: this.id,
      goIos,
      reach: this.reach,
      state: this.#state,
      signal,
      stage: (text) => {
        signal.throwIfAborted()
        this.deps.stage(text)
      },
      deviceInfo: () => this.#deviceInfo(goIos),
      wdaAlive: (timeoutMs) => this.wdaAlive(timeoutMs),
    }
  }

  async #deviceInfo(goIos = this.goIos): Promise<string | undefined> {
    const { out } = await goIos.ios(['info'], INFO_MS)
    const device = out.find(({ ProductVersion }) => ProductVersion)
    this.#trusted = device !== undefined
    if (!device) return undefined
    const osVersion = String(device.ProductVersion)
    this.#meta = { name: textOrEmpty(device.DeviceName) || 'iPhone', model: textOrEmpty(device.ProductType), osVersion }
    return osVersion
  }

  async #learnIp(): Promise<void> {
    const { value } = (await this.wda.status(5000)) ?? {}
    const ip = isRecord(value) && isRecord(value.ios) ? textOrEmpty(value.ios.ip) : ''
    if (!isIPv4(ip)) return
    this.reach.ip = ip
    const prefs = this.deps.prefs()
    if (prefs.ip !== ip) this.deps.savePrefs({ ...prefs, ip })
  }

  /** WebDriverAgent answers. What can't be learnt here keeps its old value. */
  async #afterReady(signal: AbortSignal): Promise<void> {
    await this.reach.learnId()
    await this.#learnIp()
    const size = await this.wda.windowSize().catch(() => this.dims)
    if (size.w) this.dims = size
    this.scale = await this.wda.screen().then(
      ({ scale }) => scale,
      () => this.scale,
    )
    if (!this.#trusted && (await this.reach.muxEntry())) await this.#deviceInfo().catch(() => {})
    await this.wda.session().catch(() => {})
    signal.throwIfAborted()
    this.isReady = true
  }
}
