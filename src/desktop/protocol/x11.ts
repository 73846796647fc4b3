import { readFileSync } from 'node:fs'
import { connect } from 'node:net'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import { createEvents, withDeadline } from '#shared/base'
import type { Unsubscribe } from '../types.ts'

/** Offsets and numbers below are those of the X protocol, version 11. */
const SETUP_TIMEOUT_MS = 3_000
const REPLY_BYTES = 32
const FIRST_TCP_PORT = 6000
const COOKIE = 'MIT-MAGIC-COOKIE-1'
const ANY_HOST = 65535

const INTERN_ATOM = 16
const CHANGE_PROPERTY = 18
const GET_PROPERTY = 20
const SEND_EVENT = 25
const QUERY_EXTENSION = 98
/** More than any property that is read here. */
const PROPERTY_WORDS = 65536
const EVENT_MASK = 1 << 11
const CLIENT_MESSAGE = 33
const EVENT_WORDS = 8

/** The requests that are sent with `ask` and `tell`. */
export const XRequest = {
  changeWindowAttributes: 2,
  getWindowAttributes: 3,
  mapWindow: 8,
  unmapWindow: 10,
  configureWindow: 12,
  queryTree: 15,
  grabKey: 33,
  ungrabKey: 34,
  queryPointer: 38,
  setInputFocus: 42,
  getInputFocus: 43,
  getImage: 73,
}

/** The first byte of an event. */
export const XEvent = {
  keyPressed: 2,
  created: 16,
  destroyed: 17,
  unmapped: 18,
  reparented: 21,
  configured: 22,
  property: 28,
  selection: 31,
}

/** Which events of a window are heard. */
export const XMask = { structure: 1 << 17, children: 1 << 19, windowManager: 0b11 << 19, properties: 1 << 22 }

/** Words of 32 bits, or a Latin-1 text. */
export type XValue = ArrayLike<number> | string

export interface XDisplay {
  readonly root: number
  readonly size: { width: number; height: number }
  atom(name: string): Promise<number>
  /** The property's bytes, empty when the window lacks it. */
  property(window: number, name: string): Promise<Buffer>
  setProperty(window: number, name: string, type: string, value: XValue): Promise<void>
  /** Asks the window manager for a change of the window's state. */
  tellWindowManager(window: number, message: string, words: number[]): Promise<void>
  /** A request of an extension, by its number there; undefined without the extension. */
  extension(name: string, request: number, words: number[]): Promise<Buffer | undefined>
  /** A request of the protocol itself that has an answer; `detail` is the byte beside its code. */
  ask(code: number, words: number[], detail?: number): Promise<Buffer>
  /** A request without an answer. */
  tell(code: number, words: number[], detail?: number): void
  /** A request without an answer; rejects when the server refuses it. */
  attempt(code: number, words: number[], detail?: number): Promise<void>
  /** The event's words, its kind first; with the mask 0 it goes to the program that made the window. */
  sendEvent(window: number, mask: number, event: number[]): void
  /** Whether one program made both windows. */
  sameClient(one: number, other: number): boolean
  /** Asks for these events of the window, and for no others. */
  listenTo(window: number, mask: number): void
  /** Hears the events that were asked for. */
  onEvent(listener: (event: Buffer) => void): Unsubscribe
  close(): void
}

/** Little-endian, as we tell the server; so is every machine that runs the browser. */
const wordList = (values: ArrayLike<number>) => Buffer.from(new Uint32Array(values).buffer)
const words = (...values: number[]) => wordList(values)

const padded = (text: Buffer) => Buffer.concat([text, Buffer.alloc((4 - (text.length % 4)) % 4)])

/** The cookie that lets the user's own programs in. */
function cookieFor(display: string): Buffer {
  let file: Buffer
  try {
    file = readFileSync(process.env.XAUTHORITY || join(homedir(), '.Xauthority'))
  } catch {
    return Buffer.alloc(0)
  }
  let at = 0
  const field = () => {
    const length = file.readUInt16BE(at)
    at += 2 + length
    return file.subarray(at - length, at)
  }
  while (at < file.length) {
    const family = file.readUInt16BE(at)
    at += 2
    const [host, number, name, data] = [field(), field(), field(), field()]
    const fitsHost = family === ANY_HOST || host.toString() === hostname() || host.length === 4
    if (fitsHost && (number.length === 0 || number.toString() === display) && name.toString() === COOKIE) return data
  }
  return Buffer.alloc(0)
}

/** Speaks to the X server itself, for the few things about windows and screens that the browser cannot do. */
export async function connectX(address = process.env.DISPLAY ?? ''): Promise<XDisplay> {
  const parts = /^(.*):(\d+)(?:\.\d+)?$/.exec(address)
  if (!parts) throw new Error('no X display')
  const [, host = '', number = '0'] = parts
  const socket =
    host === '' || host === 'unix' || host.startsWith('/')
      ? connect(`/tmp/.X11-unix/X${number}`)
      : connect(FIRST_TCP_PORT + Number(number), host)

  /** What has come and is no whole message yet. A picture comes in hundreds of pieces: they are joined once. */
  let pieces: Buffer[] = []
  let waiting = 0
  let needed = 8
  let setup: ((bytes: Buffer) => void) | undefined
  let sequence = 0
  const events = createEvents<{ event: [Buffer] }>('desktop')
  const replies = new Map<number, { resolve(reply: Buffer): void; reject(error: Error): void }>()

  const takeMessage = (message: Buffer) => {
    const kind = message[0]
    if (setup) setup(message)
    else if (kind !== 0 && kind !== 1) events.emit('event', message)
    else {
      const call = replies.get(message.readUInt16LE(2))
      replies.delete(message.readUInt16LE(2))
      if (kind === 1) call?.resolve(message)
      else call?.reject(new Error(`X error ${message[1]}`))
    }
  }
  const lengthOf = (received: Buffer) => {
    if (received.length < 8) return 8
    const extra = setup ? received.readUInt16LE(6) * 4 : received[0] === 1 ? received.readUInt32LE(4) * 4 : 0
    return (setup ? 8 : REPLY_BYTES) + extra
  }
  socket.on('data', (bytes) => {
    pieces.push(bytes)
    waiting += bytes.length
    if (waiting < needed) return
    let received = pieces.length === 1 ? bytes : Buffer.concat(pieces)
    needed = lengthOf(received)
    while (received.length >= needed) {
      const message = received.subarray(0, needed)
      received = received.subarray(needed)
      takeMessage(message)
      needed = lengthOf(received)
    }
    pieces = [received]
    waiting = received.length
  })
  socket.on('close', () => {
    for (const call of replies.values()) call.reject(new Error('the X server is gone'))
    replies.clear()
  })

  const greeting = new Promise<Buffer>((resolve, reject) => {
    socket.once('error', reject)
    setup = (bytes) => {
      setup = undefined
      if (bytes[0] === 1) resolve(bytes)
      else reject(new Error('the X server refused us'))
    }
    const cookie = cookieFor(number)
    const name = Buffer.from(cookie.length > 0 ? COOKIE : '')
    const head = Buffer.alloc(12)
    head[0] = 'l'.charCodeAt(0)
    head.writeUInt16LE(11, 2)
    head.writeUInt16LE(name.length, 6)
    head.writeUInt16LE(cookie.length, 8)
    socket.write(Buffer.concat([head, padded(name), padded(cookie)]))
  })
  const hello = await withDeadline(greeting, SETUP_TIMEOUT_MS, () => {
    throw new Error('the X server does not answer')
  }).catch((error) => {
    socket.destroy()
    throw error
  })
  // The 'close' event that follows rejects the pending requests.
  socket.on('error', () => {})

  const vendorLength = Math.ceil(hello.readUInt16LE(24) / 4) * 4
  const screen = 40 + vendorLength + hello[29]! * 8

  const send = (code: number, detail: number, body: Buffer) => {
    sequence = (sequence + 1) & 0xffff
    const head = Buffer.alloc(4)
    head[0] = code
    head[1] = detail
    head.writeUInt16LE(1 + body.length / 4, 2)
    // Requests of one turn travel in one write: no other program's request should come between them.
    socket.cork()
    socket.write(Buffer.concat([head, body]))
    process.nextTick(() => socket.uncork())
  }
  const ask = (code: number, detail: number, body: Buffer) =>
    new Promise<Buffer>((resolve, reject) => {
      if (socket.destroyed) throw new Error('the X server is gone')
      send(code, detail, body)
      replies.set(sequence, { resolve, reject })
    })
  /** A text with its length before it, as names travel. */
  const named = (name: string) => Buffer.concat([words(Buffer.byteLength(name)), padded(Buffer.from(name))])

  const atoms = new Map<string, Promise<number>>()
  const atom = (name: string) => {
    const known = atoms.get(name) ?? ask(INTERN_ATOM, 0, named(name)).then((reply) => reply.readUInt32LE(8))
    atoms.set(name, known)
    return known
  }
  const root = hello.readUInt32LE(screen)
  const idMask = hello.readUInt32LE(16)
  const sendEvent: XDisplay['sendEvent'] = (window, mask, event) =>
    send(SEND_EVENT, 0, words(window, mask, ...event, ...Array(EVENT_WORDS - event.length).fill(0)))

  return {
    root,
    size: { width: hello.readUInt16LE(screen + 20), height: hello.readUInt16LE(screen + 22) },
    atom,
    async property(window, name) {
      const reply = await ask(GET_PROPERTY, 0, words(window, await atom(name), 0, 0, PROPERTY_WORDS))
      return reply.subarray(REPLY_BYTES, REPLY_BYTES + reply.readUInt32LE(16) * (reply[1]! / 8))
    },
    async setProperty(window, name, type, value) {
      const [property, typeAtom] = await Promise.all([atom(name), atom(type)])
      const [bits, bytes] =
        typeof value === 'string' ? [8, padded(Buffer.from(value, 'latin1'))] : [32, wordList(value)]
      send(CHANGE_PROPERTY, 0, Buffer.concat([words(window, property, typeAtom, bits, value.length), bytes]))
    },
    async tellWindowManager(window, message, values) {
      // The second byte says that the data are words of 32 bits.
      sendEvent(root, XMask.windowManager, [CLIENT_MESSAGE | (32 << 8), window, await atom(message), ...values])
    },
    async extension(name, request, values) {
      const found = await ask(QUERY_EXTENSION, 0, named(name))
      return found[8] === 1 ? ask(found[9]!, request, words(...values)) : undefined
    },
    ask: (code, values, detail = 0) => ask(code, detail, words(...values)),
    tell: (code, values, detail = 0) => send(code, detail, words(...values)),
    async attempt(code, values, detail = 0) {
      send(code, detail, words(...values))
      const attempted = sequence
      const refused = new Promise<never>((_, reject) => replies.set(attempted, { resolve() {}, reject }))
      // Answers come in the order of the requests: with this one's, the other has succeeded.
      await Promise.race([refused, ask(XRequest.getInputFocus, 0, words())]).finally(() => replies.delete(attempted))
    },
    sendEvent,
    sameClient: (one, other) => (one & ~idMask) === (other & ~idMask),
    listenTo: (window, mask) => send(XRequest.changeWindowAttributes, 0, words(window, EVENT_MASK, mask)),
    onEvent: (listener) => events.on('event', listener),
    close: () => void socket.destroy(),
  }
}
