import { connect, type Socket } from 'node:net'
import { isRecord, withDeadline } from '#shared/base'
import type { UsbmuxEndpoint } from '#shared/platform'
import { opened } from './sockets.ts'

const HEADER_BYTES = 16
const VERSION = 1
const PROPERTY_LIST = 8
const TAG = 1
const TIMEOUT_MS = 5000
/** A list of a hundred phones takes a tenth of it. */
const REPLY_BYTES = 1_048_576

/** The port refuses: nothing on the phone listens there. */
const REFUSED = 3
const IPV4 = 2

/** One way to a phone. A phone that is cabled and known on the network has two. */
export interface UsbmuxDevice {
  /** The service's own number for it. */
  id: number
  udid: string
  /** "USB" is a cable; anything else is the network. */
  conn: string
  ip?: string
}

type Fields = Record<string, string | number | boolean>

const openSocket = (address: UsbmuxEndpoint): Socket => connect({ ...address, noDelay: true })

function packet(payload: string): Buffer {
  const text = Buffer.from(payload)
  const header = Buffer.alloc(HEADER_BYTES)
  const fields = [HEADER_BYTES + text.length, VERSION, PROPERTY_LIST, TAG]
  for (const [at, field] of fields.entries()) header.writeUInt32LE(field, at * 4)
  return Buffer.concat([header, text])
}

/** Exactly so many bytes. What follows them stays in the socket for the next reader. */
function readExactly(socket: Socket, bytes: number): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const look = () => {
      const chunk: Buffer | null = socket.read(bytes)
      if (chunk?.length === bytes) settle(() => resolve(chunk))
    }
    const fail = (error: Error) => settle(() => reject(error))
    const closed = () => fail(new Error('usbmuxd закрыл соединение'))
    const settle = (outcome: () => void) => {
      socket.off('readable', look).off('error', fail).off('close', closed)
      outcome()
    }
    socket.on('readable', look).on('error', fail).on('close', closed)
    look()
  })
}

async function exchange(socket: Socket, request: Buffer): Promise<Buffer> {
  socket.write(request)
  const length = (await readExactly(socket, HEADER_BYTES)).readUInt32LE(0) - HEADER_BYTES
  if (length <= 0 || length > REPLY_BYTES) throw new Error('usbmuxd: непонятный ответ')
  return readExactly(socket, length)
}

/** The service's answer and the socket, which stays open only with `keep`. */
async function usbmuxRequest(address: UsbmuxEndpoint, fields: Fields, keep = false) {
  const { build, parse } = await import('plist')
  const client = { ClientVersionString: 'yeltocode-phone', ProgName: 'YeltoCode', kLibUSBMuxVersion: 3 }
  const late = () => {
    throw new Error('usbmuxd: таймаут')
  }
  const socket = openSocket(address)
  try {
    const request = packet(build({ ...fields, ...client }))
    const reply = parse((await withDeadline(exchange(socket, request), TIMEOUT_MS, late)).toString())
    if (!keep) socket.destroy()
    return { reply: isRecord(reply) ? reply : {}, socket }
  } catch (error) {
    socket.destroy()
    throw error
  }
}

/** The IPv4 address in a socket address as the system stores it. */
export function ipFromSockaddr(value: unknown): string | undefined {
  if (!(value instanceof Uint8Array) || value.length < 8 || value[1] !== IPV4) return undefined
  return value.subarray(4, 8).join('.')
}

/** The serial number becomes part of file names and command lines. */
const isUdid = (value: unknown): value is string => typeof value === 'string' && /^[\w-]+$/.test(value)

export async function usbmuxDevices(address: UsbmuxEndpoint): Promise<UsbmuxDevice[]> {
  const { reply } = await usbmuxRequest(address, { MessageType: 'ListDevices' })
  const entries: unknown[] = Array.isArray(reply.DeviceList) ? reply.DeviceList : []
  return entries.filter(isRecord).flatMap((entry) => {
    const properties = isRecord(entry.Properties) ? entry.Properties : {}
    if (!isUdid(properties.SerialNumber)) return []
    const ip = ipFromSockaddr(properties.NetworkAddress)
    return {
      id: Number(entry.DeviceID ?? properties.DeviceID),
      udid: properties.SerialNumber,
      conn: String(properties.ConnectionType),
      ...(ip && { ip }),
    }
  })
}

/** A stream to a port of the phone. */
export async function usbmuxConnect(address: UsbmuxEndpoint, deviceId: number, port: number): Promise<Socket> {
  // The service wants the number in network byte order.
  const PortNumber = ((port & 0xff) << 8) | (port >> 8)
  const { reply, socket } = await usbmuxRequest(
    address,
    { MessageType: 'Connect', DeviceID: deviceId, PortNumber },
    true,
  )
  if (reply.Number === 0) return socket
  socket.destroy()
  throw new Error(
    reply.Number === REFUSED ? `на телефоне никто не слушает порт ${port}` : `usbmuxd Connect: код ${reply.Number}`,
  )
}

export const usbmuxAlive = (address: UsbmuxEndpoint): Promise<boolean> =>
  opened(openSocket(address), 1500, 'usbmuxd: таймаут').then(
    (socket) => {
      socket.destroy()
      return true
    },
    () => false,
  )

export function pickConnection(
  devices: readonly UsbmuxDevice[],
  udid: string,
  prefer: 'any' | 'network' = 'any',
): UsbmuxDevice | undefined {
  const ways = devices.filter((device) => device.udid === udid)
  const cable = ways.find((way) => way.conn === 'USB')
  const network = ways.find((way) => way.conn !== 'USB')
  return prefer === 'network' ? (network ?? cable) : (cable ?? network)
}
