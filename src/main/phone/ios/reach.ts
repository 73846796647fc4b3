import type { Socket } from 'node:net'
import { messageOf } from '#shared/base'
import type { PhoneLink } from '#shared/phone'
import { PhoneError } from '../driver.ts'
import { tcpConnect } from './sockets.ts'
import type { IosPhoneDeps } from './types.ts'
import { pickConnection, type UsbmuxDevice, usbmuxConnect, usbmuxDevices } from './usbmux.ts'

/** Where an iPhone is on the network of its own hotspot, also over Bluetooth. */
export const HOTSPOT_IP = '172.20.10.1'
const TCP_MS = 1200

/** Opens streams to the ports of one phone, by cable or without. */
export class Reach {
  /** How the last socket got there. */
  via: PhoneLink | null = null
  prefer: PhoneLink = 'usb'
  /** Where the phone last said that it is. */
  ip: string | undefined
  readonly #udid: string
  readonly #deps: Pick<IosPhoneDeps, 'usbmux' | 'prefs'>

  constructor(udid: string, deps: Pick<IosPhoneDeps, 'usbmux' | 'prefs'>) {
    this.#udid = udid
    this.#deps = deps
    this.ip = deps.prefs().ip
  }

  /** Nothing when the service doesn't see the phone. */
  async muxEntry(): Promise<UsbmuxDevice | undefined> {
    const devices = await usbmuxDevices(this.#deps.usbmux).catch(() => [])
    return pickConnection(devices, this.#udid, this.prefer === 'wifi' ? 'network' : 'any')
  }

  #candidateIps(): string[] {
    const { wireless, ip } = this.#deps.prefs()
    const known = [this.ip, ip, HOTSPOT_IP].filter((each): each is string => Boolean(each))
    return wireless ? [...new Set(known)] : []
  }

  async open(port: number): Promise<Socket> {
    let failure = 'телефон не подключён'
    const attempt = async (via: PhoneLink, connect: () => Promise<Socket>) => {
      try {
        const socket = await connect()
        this.via = via
        return socket
      } catch (error) {
        failure = `телефон недоступен: ${messageOf(error)}`
        return undefined
      }
    }

    const entry = await this.muxEntry()
    const way = entry?.conn === 'USB' ? 'usb' : 'wifi'
    const socket = entry && (await attempt(way, () => usbmuxConnect(this.#deps.usbmux, entry.id, port)))
    if (socket) return socket
    for (const ip of this.#candidateIps()) {
      const direct = await attempt('wifi', () => tcpConnect(ip, port, TCP_MS))
      if (direct) return direct
    }
    throw new PhoneError('unreachable', failure)
  }
}
