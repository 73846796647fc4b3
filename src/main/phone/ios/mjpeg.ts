import type { Socket } from 'node:net'

const HDR_END = Buffer.from('\r\n\r\n')
const SOI = Buffer.from([0xff, 0xd8])
const EOI = Buffer.from([0xff, 0xd9])

/** No header is longer. */
const HEADER_BYTES = 16_384
/** No screen has a larger picture; a longer part would only fill the memory. */
const PART_BYTES = 32 * 1024 * 1024
/** WebDriverAgent sends pictures all the time, also of a screen at rest. */
const SILENCE_MS = 15_000

/** Finds the pictures in a stream of parts. */
export class MjpegParser {
  readonly #onFrame: (jpeg: Buffer) => void
  #chunks: Buffer[] = []
  #bytes = 0
  /** The length that the part being read has declared, or that it ends where its picture does. */
  #part: number | 'open' | undefined
  /** So much of an open part is known to hold no end. */
  #searched = 0

  constructor(onFrame: (jpeg: Buffer) => void) {
    this.#onFrame = onFrame
  }

  push(chunk: Buffer): void {
    this.#chunks.push(chunk)
    this.#bytes += chunk.length
    if (typeof this.#part === 'number' && this.#bytes < this.#part) return
    let held: Buffer = Buffer.concat(this.#chunks)
    for (let left = this.#take(held); left; left = this.#take(held)) held = left
    if (this.#part === undefined) held = held.subarray(-HEADER_BYTES)
    this.#chunks = [held]
    this.#bytes = held.length
  }

  /** Reads one header or picture and answers what follows it; nothing when it is not whole yet. */
  #take(held: Buffer): Buffer | undefined {
    if (this.#part === 'open') return this.#takeOpen(held)
    if (this.#part !== undefined) return this.#takeCounted(held, this.#part)
    const headerEnd = held.indexOf(HDR_END)
    if (headerEnd < 0) return undefined
    const header = held.toString('latin1', 0, headerEnd)
    const length = header.match(/content-length:\s*(\d+)/i)
    if (length) this.#part = Number(length[1]) <= PART_BYTES ? Number(length[1]) : undefined
    else if (/content-type:\s*image/i.test(header)) this.#part = 'open'
    return held.subarray(headerEnd + HDR_END.length)
  }

  #takeCounted(held: Buffer, length: number): Buffer | undefined {
    if (held.length < length) return undefined
    const part = held.subarray(0, length)
    if (part.indexOf(SOI) === 0) this.#onFrame(Buffer.from(part))
    this.#part = undefined
    return held.subarray(length)
  }

  #takeOpen(held: Buffer): Buffer | undefined {
    const start = held.subarray(0, HEADER_BYTES).indexOf(SOI)
    const end = start < 0 ? -1 : held.indexOf(EOI, Math.max(start + SOI.length, this.#searched))
    const isGarbage = held.length > (start < 0 ? HEADER_BYTES : PART_BYTES)
    if (end < 0 && !isGarbage) {
      this.#searched = Math.max(0, held.length - 1)
      return undefined
    }
    this.#part = undefined
    this.#searched = 0
    if (end < 0) return held.subarray(-HEADER_BYTES)
    this.#onFrame(Buffer.from(held.subarray(start, end + EOI.length)))
    return held.subarray(end + EOI.length)
  }
}

/** Reads pictures until the socket closes, which `onEnd` tells, or until the answered function is called. */
export function readMjpeg(socket: Socket, onFrame: (jpeg: Buffer) => void, onEnd: (error?: Error) => void): () => void {
  const parser = new MjpegParser(onFrame)
  let over = false
  const end = (error?: Error) => {
    if (over) return
    over = true
    socket.destroy()
    onEnd(error)
  }
  socket
    .on('data', (chunk: Buffer) => parser.push(chunk))
    .on('error', end)
    .on('close', () => end())
    .setTimeout(SILENCE_MS, () => end(new Error('телефон не присылает картинку')))
  socket.write('GET / HTTP/1.1\r\nHost: localhost\r\nConnection: keep-alive\r\n\r\n')
  return () => {
    over = true
    socket.destroy()
  }
}
