import { messageOf } from '#shared/base'
import type { PhoneState } from '#shared/phone'
import { ADB_PORT, BLUETOOTH_ADDRESS } from '../android/addresses.ts'
import type { AndroidPrefs } from '../driver.ts'
import { type AdbPhone, type AdbRow, phonesIn } from './adb-phones.ts'
import { linksOf, type PhoneEntry } from './phone-entry.ts'

const LIST_MS = 10_000
const SERIAL_MS = 8000
const CONNECT_MS = 4000
/** Megabytes must not be fetched at every scan because their digest is wrong. */
const DOWNLOAD_RETRY_MS = 60_000
const REASON_LENGTH = 200

const HOW_TO_BEGIN =
  'Android: включите «Отладку по USB» (Настройки → О телефоне → 7 раз «Номер сборки» → Для разработчиков) и подключите кабель'

export interface Finished {
  stdout: string
  stderr: string
}

export interface Adb {
  /** The path of adb where it is installed; downloads nothing. */
  find(): Promise<string | null>
  ensure(onPercent?: (percent: number) => void): Promise<string>
  /** Never rejects. */
  run(path: string, args: readonly string[], timeoutMs: number): Promise<Finished>
  rows(list: string): AdbRow[]
}

export interface AndroidScanDeps {
  adb: Adb
  /** Somebody looks at a phone pane. */
  watched(): boolean
  /** The phone's entry, made when it is new. */
  entry(id: string): PhoneEntry
  remembered(): [id: string, prefs: AndroidPrefs][]
  onDownload(download: PhoneState['download']): void
}

/** All emulators of one version tell the same serial number; the name that adb gives them is their own. */
const isEmulator = (serial: string): boolean => serial.startsWith('emulator-')

export const saysConnected = ({ stdout }: Finished): boolean => /connected to/i.test(stdout)

const wirelessTargets = ({ ip, port = ADB_PORT }: AndroidPrefs): string[] =>
  [...new Set([...(ip ? [ip] : []), BLUETOOTH_ADDRESS])].map((address) => `${address}:${port}`)

/** Looks for Android phones: answers the entries that it saw, and what the user should know. */
export function createAndroidScan({ adb, watched, entry, remembered, onDownload }: AndroidScanDeps) {
  /** Asked of each phone once: a question takes adb a tenth of a second. */
  const idOfSerial = new Map<string, string>()
  let failure: { error: unknown; until: number } | undefined
  let reconnecting = false
  /** By the last look that did not fail. */
  let lastSeen: PhoneEntry[] = []

  async function findAdb(): Promise<string | null> {
    const installed = await adb.find()
    if (installed || !watched()) return installed
    if (failure && Date.now() < failure.until) throw failure.error
    let shown = -1
    try {
      return await adb.ensure((percent) => {
        if (percent === shown) return
        shown = percent
        onDownload({ tool: 'adb', pct: percent })
      })
    } catch (error) {
      failure = { error, until: Date.now() + DOWNLOAD_RETRY_MS }
      throw error
    } finally {
      if (shown >= 0) onDownload(null)
    }
  }

  async function identify(path: string, row: AdbRow): Promise<AdbRow & { id: string }> {
    const known = idOfSerial.get(row.serial)
    if (known || row.state !== 'device' || isEmulator(row.serial)) return { ...row, id: known ?? row.serial }
    const { stdout } = await adb.run(path, ['-s', row.serial, 'shell', 'getprop', 'ro.serialno'], SERIAL_MS)
    const id = stdout.trim()
    if (id) idOfSerial.set(row.serial, id)
    return { ...row, id: id || row.serial }
  }

  async function listPhones(path: string): Promise<AdbPhone[]> {
    const { stdout, stderr } = await adb.run(path, ['devices', '-l'], LIST_MS)
    if (!stdout.includes('List of devices') && stderr.trim()) {
      throw new Error(`adb не отвечает: ${stderr.trim().slice(-REASON_LENGTH)}`)
    }
    const rows = adb.rows(stdout).filter(({ serial, state }) => state === 'device' || !isEmulator(serial))
    // Another phone may get the address later.
    for (const serial of idOfSerial.keys()) if (!rows.some((row) => row.serial === serial)) idOfSerial.delete(serial)
    return phonesIn(await Promise.all(rows.map((row) => identify(path, row))))
  }

  async function reconnectWireless(path: string, phones: readonly AdbPhone[]) {
    reconnecting = true
    // With a second way to the phone on the cable, `adb install` of the user's would no longer know which one he means.
    const reached = phones.filter(({ state, serials }) => state === 'device' || serials.tcp)
    const absent = remembered().filter(([id, { wireless }]) => wireless && !reached.some((phone) => phone.id === id))
    for (const target of new Set(absent.flatMap(([, prefs]) => wirelessTargets(prefs)))) {
      await adb.run(path, ['connect', target], CONNECT_MS)
    }
    reconnecting = false
  }

  return async function scan(knowsPhones: () => boolean): Promise<{ seen: PhoneEntry[]; notes: string[] }> {
    const seen: PhoneEntry[] = []
    try {
      const path = await findAdb()
      if (!path) return { seen, notes: [] }
      const phones = await listPhones(path)
      for (const { id, state, model, serials } of phones) {
        const phone = entry(id)
        if (phone.driver.os === 'android') phone.driver.serials = serials
        const links = linksOf(...(serials.usb ? ['usb' as const] : []), ...(serials.tcp ? ['wifi' as const] : []))
        phone.connection.links = links
        phone.seenAs = model?.replaceAll('_', ' ')
        phone.connection.noteAdbState(state)
        seen.push(phone)
      }
      // One whose cable was pulled may be an agent's, which goes on without anybody at the pane.
      const isOneGone = lastSeen.some((phone) => !seen.includes(phone))
      lastSeen = seen
      // An address where nobody is takes seconds to say so, and a phone on the cable must not wait for that.
      if ((watched() || isOneGone) && !reconnecting) void reconnectWireless(path, phones)
      return { seen, notes: phones.length === 0 && watched() && !knowsPhones() ? [HOW_TO_BEGIN] : [] }
    } catch (error) {
      // An adb that fails says nothing of phones whose own connection holds.
      return { seen: lastSeen.filter(({ driver }) => driver.ready()), notes: [`Android: ${messageOf(error)}`] }
    }
  }
}
