// The phone's side of adb's protocol: numbered streams over one connection.

import type { Socket } from 'node:net'
import { Duplex } from 'node:stream'

const VERSION = 0x0100_0001
const MOST_DATA = 256 * 1024
const HEADER_BYTES = 24

const AUTH_TOKEN = 1
const AUTH_PUBLIC_KEY = 3

function packet(command: string, first: number, second: number, data: Uint8Array = Buffer.alloc(0)): Buffer {
  const header = Buffer.alloc(HEADER_BYTES)
  header.write(command, 'latin1')
  header.writeUInt32LE(first, 4)
  header.writeUInt32LE(second, 8)
  header.writeUInt32LE(data.length, 12)
  // adb checks the sum only until the versions are known.
  if (command === 'CNXN')
    header.writeUInt32LE(
      data.reduce((sum, byte) => sum + byte, 0),
      16,
    )
  header.writeUInt32LE((header.readUInt32LE(0) ^ 0xffff_ffff) >>> 0, 20)
  return Buffer.concat([header, data])
}

/** One stream. A write is done when adb has taken it. */
class AdbStream extends Duplex {
  private taken = () => {}

  constructor(
    private readonly post: (command: string, data?: Uint8Array) => void,
    private readonly forget: () => void,
  ) {
    super({ allowHalfOpen: false })
    this.on('error', () => {})
  }

  override _read() {}

  override _write(chunk: Buffer, _encoding: string, done: () => void) {
    const rest = chunk.subarray(MOST_DATA)
    this.taken = () => (rest.length > 0 ? this._write(rest, _encoding, done) : done())
    this.post('WRTE', chunk.subarray(0, MOST_DATA))
  }

  override _final(done: () => void) {
    this.post('CLSE')
    done()
  }

  override _destroy(_error: Error | null, done: (error: null) => void) {
    if (!this.writableFinished) this.post('CLSE')
    this.forget()
    done(null)
  }

  acknowledge() {
    const { taken } = this
    this.taken = () => {}
    taken()
  }
}

export interface AdbPhone {
  /** What adb lists about it. */
  banner: string
  /** The user allows debugging, now or later; false: not yet. */
  whenAllowed(greet: () => void): boolean
  /** Takes a stream to a service of the phone, or refuses it. */
  open(service: string, stream: Duplex): boolean
}

/** Speaks with the adb at the other end until the socket closes. */
export function serveAdb(socket: Socket, phone: AdbPhone): void {
  const streams = new Map<number, AdbStream>()
  let lastId = 0
  const post = (...parts: Parameters<typeof packet>) => {
    if (!socket.destroyed) socket.write(packet(...parts))
  }
  const greet = () => post('CNXN', VERSION, MOST_DATA, Buffer.from(`device::${phone.banner}features=shell_v2,cmd`))

  function open(remote: number, service: string) {
    const local = ++lastId
    const stream = new AdbStream(
      (command, data) => post(command, local, remote, data),
      () => streams.delete(local),
    )
    // adb drops what comes before it knows the stream.
    stream.cork()
    if (!phone.open(service, stream)) return post('CLSE', 0, remote)
    streams.set(local, stream)
    post('OKAY', local, remote)
    stream.uncork()
  }

  function take(command: string, first: number, second: number, data: Buffer) {
    const stream = streams.get(second)
    if (command === 'CNXN' && !phone.whenAllowed(greet)) post('AUTH', AUTH_TOKEN, 0, Buffer.alloc(20, 7))
    // adb offers one key after the other, and at last asks for its public one to be allowed.
    if (command === 'AUTH' && first !== AUTH_PUBLIC_KEY) post('AUTH', AUTH_TOKEN, 0, Buffer.alloc(20, 7))
    if (command === 'OPEN') open(first, data.toString().replace(/\0$/, ''))
    if (command === 'OKAY') stream?.acknowledge()
    if (command === 'CLSE') stream?.destroy()
    if (command === 'WRTE' && stream) {
      stream.push(data)
      post('OKAY', second, first)
    }
  }

  let bytes = Buffer.alloc(0)
  socket.setNoDelay(true).on('error', () => {})
  socket.on('data', (piece: Buffer) => {
    bytes = Buffer.concat([bytes, piece])
    while (bytes.length >= HEADER_BYTES) {
      const end = HEADER_BYTES + bytes.readUInt32LE(12)
      if (bytes.length < end) return
      const [header, data] = [bytes.subarray(0, HEADER_BYTES), Buffer.from(bytes.subarray(HEADER_BYTES, end))]
      bytes = bytes.subarray(end)
      take(header.toString('latin1', 0, 4), header.readUInt32LE(4), header.readUInt32LE(8), data)
    }
  })
  socket.once('close', () => {
    for (const stream of streams.values()) stream.destroy()
  })
}
