import { connect } from 'node:net'
import { withDeadline } from '#shared/base'
import { decode, encode, type Variant } from './dbus-values.ts'

const CALL_TIMEOUT_MS = 3_000
/** The first call to a service starts it, which takes its time while the desktop itself is starting. */
export const SERVICE_START_MS = 30_000

const METHOD_CALL = 1
const METHOD_RETURN = 2
const ERROR = 3
const SIGNAL = 4

/** Numbers of the header's fields. */
const PATH = 1
const INTERFACE = 2
const MEMBER = 3
const ERROR_NAME = 4
const REPLY_SERIAL = 5
const DESTINATION = 6
const SIGNATURE = 8

const FIXED_HEADER = 16

export interface Call {
  to: string
  path: string
  /** Interface and method: "org.freedesktop.Notifications.Notify". */
  method: string
  signature?: string
  values?: unknown[]
  timeoutMs?: number
}

export interface BusSignal {
  path: string
  /** Interface and name of the signal. */
  name: string
  values: unknown[]
}

/** A connection to the bus over which desktop services talk. */
export interface Bus {
  call(call: Call): Promise<unknown[]>
  /** `rule` as in "type='signal',interface='…'"; the listener hears the signals of all rules. */
  onSignal(rule: string, listener: (signal: BusSignal) => void): Promise<void>
  /** False once the bus has gone. */
  isOpen(): boolean
  close(): void
}

/** "unix:path=/run/user/1000/bus,guid=…": the first address that is a local socket. */
function socketPath(addresses: string): string | undefined {
  for (const address of addresses.split(';')) {
    const found = /^unix:(?:.*,)?(path|abstract)=([^,]+)/.exec(address)
    if (found) return (found[1] === 'abstract' ? '\0' : '') + decodeURIComponent(found[2]!)
  }
}

export const sessionBusPath = () =>
  process.env.DBUS_SESSION_BUS_ADDRESS
    ? socketPath(process.env.DBUS_SESSION_BUS_ADDRESS)
    : process.env.XDG_RUNTIME_DIR && `${process.env.XDG_RUNTIME_DIR}/bus`

export const systemBusPath = () =>
  socketPath(process.env.DBUS_SYSTEM_BUS_ADDRESS ?? '') ?? '/run/dbus/system_bus_socket'

export async function connectBus(path: string | undefined): Promise<Bus> {
  if (!path) throw new Error('в этом сеансе нет шины D-Bus')
  const socket = connect(path)
  const calls = new Map<number, { resolve(values: unknown[]): void; reject(error: Error): void }>()
  const listeners: ((signal: BusSignal) => void)[] = []
  let serial = 0
  let received = Buffer.alloc(0)
  let greeted: ((line: string) => void) | undefined

  const end = (error: Error) => {
    for (const call of calls.values()) call.reject(error)
    calls.clear()
  }
  socket.on('close', () => end(new Error('the bus is gone')))

  const take = (message: Buffer, bodyAt: number) => {
    const kind = message[1]
    const [, , , , , , fields] = decode('yyyyuua(yv)', message) as [...number[], [number, unknown][]]
    const header = new Map(fields as unknown as [number, unknown][])
    const values = decode(String(header.get(SIGNATURE) ?? ''), message, bodyAt)
    if (kind === SIGNAL) {
      const signal = {
        path: String(header.get(PATH)),
        name: `${header.get(INTERFACE)}.${header.get(MEMBER)}`,
        values,
      }
      // Who waits for an answer that came right before it has to know that answer first.
      setImmediate(() => {
        for (const listener of listeners) listener(signal)
      })
    } else if (kind === METHOD_RETURN || kind === ERROR) {
      const call = calls.get(Number(header.get(REPLY_SERIAL)))
      calls.delete(Number(header.get(REPLY_SERIAL)))
      if (kind === ERROR) call?.reject(new Error(`${header.get(ERROR_NAME)}: ${values[0] ?? ''}`))
      else call?.resolve(values)
    }
  }

  socket.on('data', (bytes) => {
    received = Buffer.concat([received, bytes])
    if (greeted) {
      const line = received.indexOf('\r\n')
      if (line < 0) return
      const text = received.toString('latin1', 0, line)
      received = received.subarray(line + 2)
      greeted(text)
      return
    }
    while (received.length >= FIXED_HEADER) {
      const bodyAt = Math.ceil((FIXED_HEADER + received.readUInt32LE(12)) / 8) * 8
      const length = bodyAt + received.readUInt32LE(4)
      if (received.length < length) return
      // A copy: values keep parts of it.
      const message = Buffer.from(received.subarray(0, length))
      received = received.subarray(length)
      take(message, bodyAt)
    }
  })

  const call: Bus['call'] = async (request) => {
    const { to, path: object, method, signature = '', values = [], timeoutMs = CALL_TIMEOUT_MS } = request
    const id = ++serial
    const dot = method.lastIndexOf('.')
    const fields: [number, Variant][] = [
      [PATH, ['o', object]],
      [INTERFACE, ['s', method.slice(0, dot)]],
      [MEMBER, ['s', method.slice(dot + 1)]],
      [DESTINATION, ['s', to]],
    ]
    if (signature) fields.push([SIGNATURE, ['g', signature]])
    const body = encode(signature, values)
    const header = encode('yyyyuua(yv)', ['l'.charCodeAt(0), METHOD_CALL, 0, 1, body.length, id, fields])
    const padding = Buffer.alloc((8 - (header.length % 8)) % 8)
    const answer = new Promise<unknown[]>((resolve, reject) => calls.set(id, { resolve, reject }))
    socket.write(Buffer.concat([header, padding, body]))
    return withDeadline(answer, timeoutMs, () => {
      calls.delete(id)
      throw new Error(`${method}: no answer`)
    })
  }

  const greeting = new Promise<void>((resolve, reject) => {
    socket.once('error', reject)
    socket.once('close', () => reject(new Error('the bus refused us')))
    greeted = (line) => {
      greeted = undefined
      if (line.startsWith('OK')) resolve()
      else reject(new Error(`the bus refused us: ${line}`))
    }
    const user = Buffer.from(String(process.getuid?.() ?? '')).toString('hex')
    socket.write(`\0AUTH EXTERNAL ${user}\r\n`)
  })
  await withDeadline(greeting, CALL_TIMEOUT_MS, () => {
    throw new Error('the bus does not answer')
  }).catch((error) => {
    socket.destroy()
    throw error
  })
  socket.on('error', end)
  socket.write('BEGIN\r\n')

  const bus = { to: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus' }
  await call({ ...bus, method: 'org.freedesktop.DBus.Hello' })
  // The application ends when its work does, not when the bus goes.
  socket.unref()

  return {
    call,
    async onSignal(rule, listener) {
      listeners.push(listener)
      await call({ ...bus, method: 'org.freedesktop.DBus.AddMatch', signature: 's', values: [rule] })
    },
    isOpen: () => !socket.destroyed,
    close: () => void socket.end(),
  }
}
