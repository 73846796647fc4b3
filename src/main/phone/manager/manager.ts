import { createEvents, messageOf, sharedRun } from '#shared/base'
import type {
  PhoneAgentTouch,
  PhoneBusy,
  PhoneFrame,
  PhoneHumanRequest,
  PhoneInputEvent,
  PhoneLink,
  PhoneOs,
  PhoneState,
} from '#shared/phone'
import {
  type AndroidDriver,
  type AndroidPrefs,
  type IosDriver,
  type IosPrefs,
  type PhoneDriver,
  type PhoneDriverDeps,
  PhoneError,
  PhoneStepError,
} from '../driver.ts'
import { createHumanRequests } from './human-requests.ts'
import { createInputQueue } from './input-queue.ts'
import { createLiveScreen } from './live-screen.ts'
import { type Pairing, pairAndroid } from './pairing.ts'
import { performInput } from './perform-input.ts'
import { describePhone, isBusy, OFFLINE, type PhoneEntry } from './phone-entry.ts'
import type { PhonePrefs } from './prefs.ts'
import { type Adb, createAndroidScan } from './scan-android.ts'
import { createIphoneScan, type Usbmux } from './scan-iphones.ts'

/** Changes of one moment reach the pages together. */
const STATE_EVENT_MS = 60
const SCAN_EVERY_MS = 3000
/** A connection that broke is tried so many times, after pauses that double; then it waits for the user. */
const MOST_FAILURES = 5
const FIRST_PAUSE_MS = 2000
const NAME_LENGTH = 40

const SETTLE_MS = 2500
const QUIET_MS = 350

interface PhoneEvents {
  state: [PhoneState]
  busy: [PhoneBusy]
  agentTouch: [PhoneAgentTouch]
  human: [PhoneHumanRequest]
  /** For the first time ever. */
  used: []
}

export interface PhoneManagerDeps {
  prefs: PhonePrefs
  adb: Adb
  usbmux: Usbmux
  createAndroid(id: string, deps: PhoneDriverDeps<AndroidPrefs>): AndroidDriver
  createIphone(udid: string, deps: PhoneDriverDeps<IosPrefs>): IosDriver
}

export type PhoneManager = ReturnType<typeof createPhoneManager>

/** Knows every phone at this computer, connects them, and carries their pictures and the human's input. */
export function createPhoneManager({ prefs, adb, usbmux, createAndroid, createIphone }: PhoneManagerDeps) {
  const events = createEvents<PhoneEvents>('phone')
  /** In the order in which they were first seen. */
  const phones = new Map<string, PhoneEntry>()
  /**
   * The names of phones that somebody connected and nobody disconnected: when they come back, they are connected again.
   * Empty until the first connection.
   */
  const wanted = new Map<string, string>()
  /** The user has let go of them, and when he did it last: nothing connects them again but a request. */
  const released = new Map<string, symbol>()
  const humans = createHumanRequests((request) => events.emit('human', request))
  let notes: string[] = []
  let download: PhoneState['download'] = null
  let watchers = 0
  let scanTimer: NodeJS.Timeout | undefined
  let stateTimer: NodeJS.Timeout | undefined

  const list = (): PhoneState => ({
    devices: [...phones.values()].map((phone) => describePhone(phone, prefs.nameOf(phone.id))),
    notes,
    lost: [...wanted].flatMap(([id, name]) => (name && !phones.has(id) ? [name] : [])),
    download,
  })

  function changed(): void {
    stateTimer ??= setTimeout(() => {
      stateTimer = undefined
      events.emit('state', list())
    }, STATE_EVENT_MS)
  }

  function createEntry(os: PhoneOs, id: string): PhoneEntry {
    const deps = {
      prefs: () => prefs.of(os, id),
      savePrefs(record: AndroidPrefs & IosPrefs) {
        prefs.set(os, id, record)
        changed()
      },
      stage(text: string) {
        entry.stage = text
        changed()
      },
      lost(reason: string) {
        // Its own connection says what went wrong, and the next scan makes a new one.
        if (entry.connecting) return
        Object.assign(entry, { state: 'error', error: reason })
        changed()
      },
    }
    const driver = os === 'android' ? createAndroid(id, deps) : createIphone(id, deps)
    const entry: PhoneEntry = {
      id,
      driver,
      live: createLiveScreen(driver, () => void letGo(entry)),
      input: createInputQueue({
        usable: () => phones.get(id) === entry && driver.ready(),
        perform: (event) => perform(entry, event),
        onPending: (pending) => events.emit('busy', { deviceId: id, pending }),
      }),
      state: 'off',
      links: [],
      switching: 0,
      failures: 0,
      retryAt: 0,
    }
    return entry
  }

  function entryOf(os: PhoneOs, id: string): PhoneEntry {
    const known = phones.get(id)
    if (known) return known
    const entry = createEntry(os, id)
    phones.set(id, entry)
    return entry
  }

  function existing(id: string): PhoneEntry {
    const entry = phones.get(id)
    if (!entry) throw new PhoneError('no_device', `нет телефона ${id}`)
    return entry
  }

  /** Never rejects: the pages show what went wrong. */
  async function perform(entry: PhoneEntry, event: PhoneInputEvent) {
    try {
      await performInput(entry.driver, event)
      if (!entry.error) return
      entry.error = undefined
    } catch (error) {
      entry.error = messageOf(error)
    }
    changed()
  }

  /** An Android phone's screen stays awake as long as it is connected. Whoever comes back gets it connected anew. */
  async function letGo(entry: PhoneEntry) {
    if (entry.driver.os !== 'android' || !entry.driver.ready() || isBusy(entry)) return
    // Whoever looks at phones now looks at another one: the next scan must not connect this one again.
    if (watched()) wanted.delete(entry.id)
    // Nobody misses it, should its cable be pulled from now on.
    else wanted.set(entry.id, '')
    await entry.driver.disconnect().catch((error) => console.error('[phone] отключение:', error))
    entry.state = 'off'
    changed()
  }

  function showConnecting(entry: PhoneEntry) {
    Object.assign(entry, { state: 'connecting', error: undefined, step: undefined })
    changed()
  }

  function showReady(entry: PhoneEntry) {
    Object.assign(entry, { state: 'ready', error: undefined, step: undefined })
    changed()
  }

  function showFailure(entry: PhoneEntry, error: unknown) {
    if (error instanceof PhoneStepError) Object.assign(entry, { state: 'human', step: error.step })
    else Object.assign(entry, { state: 'error', error: messageOf(error) })
  }

  async function makeConnection(entry: PhoneEntry, prefer?: PhoneLink) {
    const { id, driver, live } = entry
    wanted.set(id, wanted.get(id) ?? '')
    showConnecting(entry)
    try {
      await driver.connect(prefer ?? (entry.links.includes('usb') ? 'usb' : 'wifi'))
      if (released.has(id)) {
        // The user has changed his mind meanwhile.
        await driver.disconnect()
        entry.state = 'off'
        return
      }
      wanted.set(id, prefs.nameOf(id) ?? driver.info().name)
      Object.assign(entry, { state: 'ready', failures: 0 })
      entry.app = await driver.currentApp().catch(() => entry.app)
      live.restart()
    } catch (error) {
      entry.retryAt = Date.now() + FIRST_PAUSE_MS * 2 ** entry.failures++
      if (released.has(id)) entry.state = 'off'
      // Else the switch to wireless use has taken over.
      else if (entry.switching === 0) showFailure(entry, error)
      throw error
    } finally {
      entry.stage = undefined
      entry.connecting = undefined
      changed()
    }
  }

  async function connectEntry(entry: PhoneEntry, prefer?: PhoneLink): Promise<void> {
    // Whatever is shown of it meanwhile, its connection holds.
    if (!entry.connecting && entry.driver.ready() && !prefer) return showReady(entry)
    entry.connecting ??= makeConnection(entry, prefer)
    return entry.connecting
  }

  async function connect(id: string, prefer?: PhoneLink): Promise<void> {
    const entry = existing(id)
    entry.failures = 0
    // A connection that the user has cancelled takes a moment to end, and only fails whoever joins it.
    const before = released.get(id)
    if (before) await entry.connecting?.catch(() => {})
    const now = released.get(id)
    // He has cancelled this one too.
    if (now && now !== before) throw new PhoneError('cancelled', 'подключение отменено')
    released.delete(id)
    return connectEntry(entry, prefer)
  }

  async function disconnect(id: string): Promise<void> {
    const entry = phones.get(id)
    wanted.delete(id)
    if (!entry) return
    released.set(id, Symbol())
    entry.live.stop()
    const { driver } = entry
    if (driver.os === 'ios' && driver.ready() && driver.wirelessInfo().ready) {
      // Nobody on its network is asked for a password, and only a cable can start it again anyway.
      prefs.set('ios', id, { ...prefs.of('ios', id), wireless: false })
    }
    await driver.disconnect()
    entry.state = 'off'
    changed()
  }

  /** What comes of it stands in the phone's state. */
  const connectUnasked = (entry: PhoneEntry, prefer?: PhoneLink) => {
    if (!released.has(entry.id)) connectEntry(entry, prefer).catch(() => {})
  }

  const watched = () => watchers > 0
  const scanAndroid = createAndroidScan({
    adb,
    watched,
    entry: (id) => entryOf('android', id),
    remembered: () => prefs.all('android'),
    onDownload(now) {
      download = now
      changed()
    },
  })
  const scanIphones = createIphoneScan({
    usbmux,
    watched,
    entry: (udid) => entryOf('ios', udid),
    known: (udid) => phones.get(udid),
    remove: ({ id }) => phones.delete(id),
    remembered: () => prefs.all('ios'),
    connect: connectUnasked,
  })

  async function dropUnseen(seen: ReadonlySet<PhoneEntry>) {
    for (const entry of [...phones.values()]) {
      if (seen.has(entry) || isBusy(entry)) continue
      const { id, driver, live } = entry
      // It is reached by its address, of which the system knows nothing.
      if (driver.os === 'ios' && driver.ready()) {
        entry.links = ['wifi']
        continue
      }
      live.stop()
      phones.delete(id)
      // On a phone without a cable this would end what only a cable can start again.
      if (driver.os === 'ios' && driver.wirelessInfo().ready) continue
      // It is gone already.
      await driver.disconnect().catch(() => {})
    }
  }

  /** A cable that was pulled for a moment, or a phone that restarted, must not cost the user a click. */
  function reconnect(seen: ReadonlySet<PhoneEntry>) {
    for (const entry of seen) {
      const { id, driver, state, error, failures, retryAt } = entry
      if (!wanted.has(id) || isBusy(entry) || driver.ready()) continue
      if (state === 'human' || error === OFFLINE) continue
      if (failures < MOST_FAILURES && Date.now() >= retryAt) connectUnasked(entry)
    }
  }

  const scan = sharedRun(async () => {
    const iphones = await scanIphones()
    const androids = await scanAndroid(() => phones.size > 0)
    const seen = new Set([...iphones.seen, ...androids.seen])
    await dropUnseen(seen)
    if (watched()) reconnect(seen)
    notes = [...iphones.notes, ...androids.notes]
    changed()
  })

  function markUsed() {
    if (prefs.used()) return
    prefs.markUsed()
    events.emit('used')
  }

  function pick(id = ''): PhoneEntry {
    const all = [...phones.values()]
    if (id) {
      const part = id.toLowerCase()
      const found = phones.get(id) ?? all.find(({ driver }) => driver.info().name.toLowerCase().includes(part))
      if (found) return found
      throw new PhoneError('no_device', `нет телефона «${id}» (phone_status покажет подключённые)`)
    }
    const asksForPermission = ({ state, step }: PhoneEntry) => state === 'human' && step?.startsWith('Разрешите')
    const first = all.find(({ driver }) => driver.ready()) ?? all.find((phone) => !asksForPermission(phone)) ?? all[0]
    if (first) return first
    throw new PhoneError(
      'no_device',
      'телефон не подключён: подключите iPhone или Android кабелем (или по Wi-Fi) и откройте панель «Телефон»',
    )
  }

  /** A connected phone; for agents, before each of their commands. */
  async function ensureReady(id?: string): Promise<{ id: string; driver: PhoneDriver }> {
    if (phones.size === 0) await scan()
    const phone = pick(id)
    try {
      if (!phone.driver.ready()) await connect(phone.id)
    } catch (error) {
      if (error instanceof PhoneStepError) throw new PhoneError('human_step', `нужен человек: ${error.step}`)
      throw error
    }
    return { id: phone.id, driver: phone.driver }
  }

  return {
    on: events.on,
    list,
    scan,
    ensureReady,
    connect,
    disconnect,
    pick: (id?: string): string => pick(id).id,
    driver: (id: string): PhoneDriver => existing(id).driver,

    /** While anybody watches, phones are looked for. */
    watch(on: boolean) {
      watchers = Math.max(0, watchers + (on ? 1 : -1))
      if (!watched()) {
        clearInterval(scanTimer)
        scanTimer = undefined
        return
      }
      markUsed()
      if (scanTimer) return
      scanTimer = setInterval(scan, SCAN_EVERY_MS)
      void scan()
    },

    async enableWireless(id: string): Promise<string> {
      const entry = existing(id)
      const { driver } = entry
      const isIphone = driver.os === 'ios'
      // An iPhone is set up anew for it, which takes a minute; some can't be reached before.
      if (isIphone) showConnecting(entry)
      else await ensureReady(id)
      entry.switching++
      released.delete(id)
      let message: string
      try {
        message = await driver.enableWireless()
      } catch (error) {
        if (released.has(id)) entry.state = 'off'
        // It may have refused before anything was changed.
        else if (isIphone && driver.ready()) showReady(entry)
        else if (isIphone) showFailure(entry, error)
        throw error
      } finally {
        entry.switching--
        changed()
      }
      if (released.has(id)) {
        await disconnect(id)
        return message
      }
      const link = driver.link()
      if (!link || entry.state !== 'ready') await connect(id, link ?? undefined).catch(() => {})
      // Somebody may have found it ready and asked for its picture in the middle of the switch.
      else entry.live.restart()
      return message
    },

    rename(id: string, name: string) {
      prefs.rename(id, name.trim().slice(0, NAME_LENGTH))
      changed()
    },

    /** Answers what the user should know. */
    async pairAndroid(pairing: Pairing): Promise<string> {
      const message = await pairAndroid(adb, pairing)
      await scan()
      return message
    },

    /** Live frames, from now on or from when the phone is ready; answers what ends them. */
    subscribe: (id: string, onFrame: (frame: PhoneFrame) => void): (() => void) => existing(id).live.subscribe(onFrame),

    input(id: string, event: PhoneInputEvent) {
      const entry = phones.get(id)
      if (!entry?.driver.ready()) return
      // These take no time there, and a finger that waits in a queue draws no line.
      if (entry.driver.os === 'android' && (event.t === 'touch' || event.t === 'scroll')) void perform(entry, event)
      else entry.input(event)
    },

    // For the tools of agents.
    agentWatch: (id: string): void => phones.get(id)?.live.watchForAgent(),
    /** Waits until the screen rests. */
    settle: async (id: string, maxMs = SETTLE_MS, quietMs = QUIET_MS): Promise<void> =>
      phones.get(id)?.live.settle(maxMs, quietMs),
    /** The app in front, as an agent's look at the screen found it. */
    noteApp(id: string, app: string) {
      const entry = phones.get(id)
      if (!entry || !app || entry.app === app) return
      entry.app = app
      changed()
    },
    agentTouch: (touch: PhoneAgentTouch): void => events.emit('agentTouch', touch),
    askHuman: humans.ask,
    resolveHuman: humans.resolve,
    pendingHumans: humans.pending,

    /** iPhones stay as they are: what runs on them needs a cable to start again. */
    async dispose() {
      // A scan that is under way would connect them again.
      watchers = 0
      clearInterval(scanTimer)
      clearTimeout(stateTimer)
      const ends = [...phones.values()].map(async ({ driver, live }) => {
        live.stop()
        if (driver.os === 'android') await driver.disconnect()
      })
      await Promise.allSettled(ends)
    },
  }
}
