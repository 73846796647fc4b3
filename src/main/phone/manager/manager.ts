import { createEvents, messageOf, searchable, sharedRun } from '#shared/base'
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
  RELEASED,
} from '../driver.ts'
import { PhoneConnection } from './connection.ts'
import { createHumanRequests } from './human-requests.ts'
import { createInputQueue } from './input-queue.ts'
import { createLiveScreen } from './live-screen.ts'
import { type Pairing, pairAndroid } from './pairing.ts'
import { performInput } from './perform-input.ts'
import { describePhone, type PhoneEntry } from './phone-entry.ts'
import type { PhonePrefs } from './prefs.ts'
import { type Adb, createAndroidScan } from './scan-android.ts'
import { createIphoneScan, type Usbmux } from './scan-iphones.ts'
import { createWishes } from './wishes.ts'

/** Changes of one moment reach the pages together. */
const STATE_EVENT_MS = 60
const SCAN_EVERY_MS = 3000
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
  const wishes = createWishes(prefs)
  function humanAt(id: string): number {
    const { inputs = 0, humanAt: last = 0 } = phones.get(id) ?? {}
    return inputs > 0 ? Date.now() : last
  }
  const humans = createHumanRequests({ announce: (request) => events.emit('human', request), humanAt })
  let notes: string[] = []
  let download: PhoneState['download'] = null
  let watchers = 0
  let scanTimer: NodeJS.Timeout | undefined
  let stateTimer: NodeJS.Timeout | undefined

  const describe = (phone: PhoneEntry) => describePhone(phone, prefs.nameOf(phone.id))

  const list = (): PhoneState => ({
    devices: [...phones.values()].map(describe),
    notes,
    lost: wishes
      .all()
      .flatMap(([id, wish]) => (wish.kind === 'connected' && wish.missedAs && !phones.has(id) ? [wish.missedAs] : [])),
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
      stage: (text: string) => connection.noteStage(text),
      lost: (reason: string) => connection.noteLoss(reason),
    }
    const driver = os === 'android' ? createAndroid(id, deps) : createIphone(id, deps)
    const live = createLiveScreen(driver, () => void connection.rest(watched()))
    const connection = new PhoneConnection({
      id,
      driver,
      live,
      prefs,
      wishes,
      changed,
      async onConnected() {
        entry.app = await driver.currentApp().catch(() => entry.app)
      },
    })
    const entry: PhoneEntry = {
      id,
      driver,
      connection,
      live,
      inputs: 0,
      input: createInputQueue({
        usable: () => phones.get(id) === entry && driver.ready(),
        perform: (event) => perform(entry, event),
        onPending: (pending) => events.emit('busy', { deviceId: id, pending }),
      }),
    }
    return entry
  }

  const entryOf = (os: PhoneOs, id: string): PhoneEntry => phones.get(id) ?? createEntry(os, id)
  const add = (entry: PhoneEntry) => void phones.set(entry.id, entry)

  function existing(id: string): PhoneEntry {
    const entry = phones.get(id)
    if (!entry) throw new PhoneError('no_device', `нет телефона ${id}`)
    return entry
  }

  /** Never rejects: the pages show what went wrong. */
  function perform(entry: PhoneEntry, event: PhoneInputEvent): Promise<void> {
    entry.inputs++
    const end = (fault?: string) => {
      entry.inputs--
      entry.humanAt = Date.now()
      entry.connection.noteInput(fault)
    }
    return performInput(entry.driver, event).then(
      () => end(),
      (error) => end(messageOf(error)),
    )
  }

  async function disconnect(id: string): Promise<void> {
    const entry = phones.get(id)
    if (entry) await entry.connection.disconnect()
    else if (wishes.get(id)?.kind === 'connected') wishes.forget(id)
  }

  const watched = () => watchers > 0
  const scanAndroid = createAndroidScan({
    adb,
    watched,
    entry(id) {
      const entry = entryOf('android', id)
      add(entry)
      return entry
    },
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
    add,
    remove: ({ id }) => phones.delete(id),
    remembered: () => prefs.all('ios'),
  })

  async function dropUnseen(seen: ReadonlySet<PhoneEntry>) {
    for (const entry of [...phones.values()]) {
      const { id, driver, connection, live } = entry
      if (seen.has(entry) || connection.isBusy) continue
      // An iPhone on Wi-Fi is reached by its address, of which the system knows nothing.
      if (driver.os === 'ios' && driver.ready()) {
        connection.links = ['wifi']
        continue
      }
      live.stop()
      phones.delete(id)
      // On a phone without a cable this would end what only a cable can start again.
      if (driver.os === 'ios' && driver.wirelessInfo().ready) continue
      // The phone is gone already.
      await driver.disconnect().catch(() => {})
    }
  }

  const scan = sharedRun(async () => {
    const iphones = await scanIphones()
    const androids = await scanAndroid(() => phones.size > 0)
    const seen = new Set([...iphones.seen, ...androids.seen])
    await dropUnseen(seen)
    if (watched()) for (const { connection } of seen) connection.reconnect()
    notes = [...iphones.notes, ...androids.notes]
    changed()
  })

  function markUsed() {
    if (prefs.used()) return
    prefs.markUsed()
    events.emit('used')
  }

  /** The human speaks of the phone that he has looked at last, and others may be connected too. */
  const byLastLook = () => [...phones.values()].sort((one, other) => other.live.seenAt() - one.live.seenAt())

  function named(id: string): PhoneEntry | undefined {
    const all = byLastLook()
    const wanted = searchable(id)
    // Whoever reads of a phone names it as it is shown, and a phone may have a name of its own too.
    const names = (phone: PhoneEntry) => [describe(phone).name, phone.driver.info().name].map(searchable)
    return (
      phones.get(id) ??
      all.find(({ driver }) => driver.os === 'android' && Object.values(driver.serials).includes(id)) ??
      all.find((phone) => names(phone).includes(wanted)) ??
      all.find((phone) => names(phone).some((name) => name.includes(wanted)))
    )
  }

  function pick(id = ''): PhoneEntry {
    const all = byLastLook()
    if (id && all.length > 0) {
      const found = named(id)
      if (found) return found
      throw new PhoneError('no_device', `нет телефона «${id}» (phone_status покажет подключённые)`)
    }
    const free = all.filter((phone) => !isReleased(phone.id))
    const first =
      free.find(
        ({ driver, live, connection }) => driver.ready() || (live.seenAt() > 0 && connection.state === 'off'),
      ) ??
      free.find(({ connection }) => !connection.awaitsPermission) ??
      free[0] ??
      all[0]
    if (first) return first
    throw new PhoneError(
      'no_device',
      'телефон не подключён: подключите iPhone или Android кабелем (или по Wi-Fi) и откройте панель «Телефон»',
    )
  }

  const isReleased = (id: string): boolean => wishes.get(id)?.kind === 'released'

  /** A connected phone; for agents, before each of their commands. */
  async function ensureReady(id?: string): Promise<{ id: string; driver: PhoneDriver }> {
    // The agent may just have started an emulator, and without a phone pane in view nobody has looked since.
    if (!id || !named(id)) await scan()
    const phone = pick(id)
    // Else the user's "disconnect" would last until the agent's next touch.
    if (isReleased(phone.id)) throw new PhoneError('released', RELEASED)
    try {
      if (!phone.driver.ready()) await phone.connection.connect()
    } catch (error) {
      // Nobody has looked for phones since the last pane went out of sight: this one may be gone, and another be there.
      if (!watched()) await scan()
      if (phones.size > 0 && !phones.has(phone.id)) return ensureReady(id)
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
    isReleased,
    connect: async (id: string, prefer?: PhoneLink): Promise<void> => existing(id).connection.connect(prefer),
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
      const { driver, connection } = existing(id)
      if (driver.os === 'android' && !driver.ready()) await connection.connect()
      return connection.switchToWireless()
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
      entry.humanAt = Date.now()
      // Touches take no time on Android, and a finger that waits in a queue draws no line.
      if (entry.driver.os === 'android' && (event.t === 'touch' || event.t === 'scroll')) void perform(entry, event)
      else entry.input(event)
    },

    // For the tools of agents.
    nameOf: (id: string): string => describe(existing(id)).name,
    agentWatch(id: string) {
      phones.get(id)?.live.watchForAgent()
      changed()
    },
    /** Waits until the screen rests. */
    settle: async (id: string, maxMs = SETTLE_MS, quietMs = QUIET_MS): Promise<void> =>
      phones.get(id)?.live.settle(maxMs, quietMs),
    picture: (id: string): number | undefined => phones.get(id)?.live.picture(),
    /** The app in front, as an agent's look at the screen found it. */
    noteApp(id: string, app: string) {
      const entry = phones.get(id)
      if (!entry || !app || entry.app === app) return
      entry.app = app
      changed()
    },
    agentTouch: (touch: PhoneAgentTouch): void => events.emit('agentTouch', touch),
    humanAt,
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
