import { messageOf } from '#shared/base'
import type { PhoneLink } from '#shared/phone'
import type { IosDriver, IosPrefs } from '../driver.ts'
import { linksOf, type PhoneEntry } from './phone-entry.ts'

const PROBE_MS = 2000
const WIRELESS_PROBE_MS = 1500
const WIRELESS_EVERY_MS = 10_000

/** The system's service that knows the iPhones. */
export interface Usbmux {
  alive(): Promise<boolean>
  start(): Promise<void>
  /** One entry for each way to a phone. */
  devices(): Promise<{ udid: string; link: PhoneLink }[]>
  /** What the user has to do for the system to see an iPhone. */
  hint: string
}

export interface IphoneScanDeps {
  usbmux: Usbmux
  watched(): boolean
  /** The phone's entry. Pages and agents don't know of a new one before `add`. */
  entry(udid: string): PhoneEntry
  add(entry: PhoneEntry): void
  remove(entry: PhoneEntry): void
  remembered(): [udid: string, prefs: IosPrefs][]
}

const answers = ({ driver }: PhoneEntry, ms: number): Promise<boolean> => (driver as IosDriver).wdaAlive(ms)

/** Looks for iPhones: answers the entries that it saw, and what the user should know. */
export function createIphoneScan({ usbmux, watched, entry, add, remove, remembered }: IphoneScanDeps) {
  let triedWirelessAt = 0

  async function serviceRuns(): Promise<boolean> {
    if (await usbmux.alive()) return true
    if (!watched()) return false
    // Whether the service has started shows in the next line.
    await usbmux.start().catch(() => {})
    return usbmux.alive()
  }

  /** A phone whose helper still runs, from an earlier run of the application, needs nothing of the user. */
  async function resume(phone: PhoneEntry) {
    const { connection } = phone
    if (connection.isBusy || !(await answers(phone, PROBE_MS))) return
    if (connection.state === 'off') connection.connectUnasked()
  }

  async function listed(): Promise<PhoneEntry[]> {
    const ways = await usbmux.devices()
    return [...new Set(ways.map(({ udid }) => udid))].map((udid) => {
      const phone = entry(udid)
      add(phone)
      phone.connection.links = linksOf(...ways.filter((way) => way.udid === udid).map(({ link }) => link))
      if (phone.connection.state === 'off') void resume(phone).catch(() => {})
      return phone
    })
  }

  /** A phone without a cable that the system doesn't list is asked directly. */
  async function reachWireless(seen: PhoneEntry[]) {
    if (!watched() || Date.now() - triedWirelessAt <= WIRELESS_EVERY_MS) return
    triedWirelessAt = Date.now()
    for (const [udid, { wireless }] of remembered()) {
      if (!wireless || seen.some(({ id }) => id === udid)) continue
      const phone = entry(udid)
      const { connection } = phone
      if (connection.isBusy) continue
      if (await answers(phone, WIRELESS_PROBE_MS)) {
        connection.links = ['wifi']
        add(phone)
        seen.push(phone)
        if (connection.state === 'off') connection.connectUnasked('wifi')
      } else if (!phone.driver.ready() && !connection.isBusy) remove(phone)
    }
  }

  return async function scan(): Promise<{ seen: PhoneEntry[]; notes: string[] }> {
    const seen: PhoneEntry[] = []
    const notes: string[] = []
    try {
      if (await serviceRuns()) seen.push(...(await listed()))
      else if (usbmux.hint) notes.push(usbmux.hint)
      await reachWireless(seen)
    } catch (error) {
      notes.push(`iPhone: ${messageOf(error)}`)
    }
    return { seen, notes }
  }
}
