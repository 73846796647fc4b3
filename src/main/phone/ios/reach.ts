import type { Socket } from 'node:net'
import { messageOf } from '#shared/base'
import type { PhoneLink } from '#shared/phone'
import { PhoneError } from '../driver.ts'
import { tcpConnect } from './sockets.ts'
import type { IosPhoneDeps } from './types.ts'
import { pickConnection, type UsbmuxDevice, usbmuxConnect, usbmuxDevices } from './usbmux.ts'
import { WDA_PORT, Wda } from './wda.ts'

/** Where an iPhone is on the network of its own hotspot, also over Bluetooth. */
export const HOTSPOT_IP = '172.20.10.1'
const TCP_MS = 1200
const LEARN_ID_MS = 5000
/** A phone that types a long text answers nothing else before its end. */
const CHECK_ID_MS = 120_000

type Deps = Pick<IosPhoneDeps, 'usbmux' | 'prefs' | 'savePrefs'>

async function askId(open: () => Promise<Socket>, timeoutMs: number): Promise<string> {
  const wda = new Wda(open)
  try {
    return await wda.deviceId(timeoutMs)
  } finally {
    wda.destroy()
  }
}

/** Opens streams to the ports of one phone, by cable or without. */
export class Reach {
  /** How the last socket got there. */
  via: PhoneLink | null = null
  prefer: PhoneLink = 'usb'
  /** Where the phone last said that it is. */
  ip: string | undefined
  readonly #udid: string
  readonly #deps: Deps

  constructor(udid: string, deps: Deps) {
    this.#udid = udid
    this.#deps = deps
    this.ip = deps.prefs().ip
  }

  /** Nothing when the service doesn't see the phone. */
  async muxEntry(): Promise<UsbmuxDevice | undefined> {
    const devices = await usbmuxDevices(this.#deps.usbmux).catch(() => [])
    return pickConnection(devices, this.#udid, this.prefer === 'wifi' ? 'network' : 'any')
  }

  /** Only the system's service knows for sure which phone it is that answers. */
  async learnId(): Promise<void> {
    const { usbmux, prefs, savePrefs } = this.#deps
    const entry = await this.muxEntry()
    if (!entry) return
    const deviceId = await askId(() => usbmuxConnect(usbmux, entry.id, WDA_PORT), LEARN_ID_MS).catch(() => '')
    if (deviceId && deviceId !== prefs().deviceId) savePrefs({ ...prefs(), deviceId })
  }

  /** Another iPhone may have the address by now, and every hotspot has the same one. */
  async #connectDirectly(ip: string, port: number): Promise<Socket> {
    const { deviceId } = this.#deps.prefs()
    if (deviceId && (await askId(() => tcpConnect(ip, WDA_PORT, TCP_MS), CHECK_ID_MS)) !== deviceId) {
      throw new Error(`${ip} — другой iPhone`)
    }
    return tcpConnect(ip, port, TCP_MS)
  }

  /** Whether the phone will be reached at its address once the cable is gone. */
  async isInNetwork(ip: string): Promise<boolean> {
    const socket = await this.#connectDirectly(ip, WDA_PORT).catch(() => undefined)
    socket?.destroy()
    return socket !== undefined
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
      const direct = await attempt('wifi', () => this.#connectDirectly(ip, port))
      if (direct) return direct
    }
    throw new PhoneError('unreachable', failure)
  }
}
