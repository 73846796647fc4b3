import { findSps, spsSize } from '#shared/h264'
import type { Size } from '../answers.ts'

const NAME_BYTES = 64
const HEADER_BYTES = 12
/** A key frame of a large screen has one. */
const MOST_PACKET_BYTES = 32 * 1024 * 1024
/** Touches name the picture's size in 16 bits. */
const LONGEST_SIDE = 0xffff

const CONFIG = 0x8000_0000
const KEY_FRAME = 0x4000_0000

export interface ScrcpyPacket {
  /** The packet holds the codec's settings and no picture. */
  config: boolean
  key: boolean
  /** In microseconds. */
  pts: number
  data: Uint8Array
}

const fits = ({ w, h }: Size) => w > 0 && h > 0 && w <= LONGEST_SIDE && h <= LONGEST_SIDE

/** Takes the video of the scrcpy server apart, in whatever pieces it arrives. Throws at what can't be such a video. */
export class VideoReader {
  size: Size = { w: 0, h: 0 }
  private readonly parts = this.read()
  private needed = this.parts.next().value ?? 0
  private pieces: Buffer[] = []
  private held = 0

  constructor(
    private readonly onPacket: (packet: ScrcpyPacket) => void,
    private readonly onSize: (size: Size) => void,
  ) {}

  push(piece: Buffer): void {
    this.pieces.push(piece)
    this.held += piece.length
    if (this.held < this.needed) return
    let bytes = Buffer.concat(this.pieces)
    while (bytes.length >= this.needed) {
      const part = bytes.subarray(0, this.needed)
      bytes = bytes.subarray(this.needed)
      // After damage there is no next part, and pieces that arrived before it was noticed still come.
      this.needed = this.parts.next(part).value ?? Number.POSITIVE_INFINITY
    }
    this.pieces = [bytes]
    this.held = bytes.length
  }

  /** Yields how many bytes it needs next, and is given them. */
  private *read(): Generator<number, never, Buffer> {
    yield NAME_BYTES
    const codec = yield HEADER_BYTES
    this.resize({ w: codec.readUInt32BE(4), h: codec.readUInt32BE(8) })
    for (;;) {
      const header = yield HEADER_BYTES
      const top = header.readUInt32BE(0)
      const length = header.readUInt32BE(8)
      if (length > MOST_PACKET_BYTES) throw new Error('телефон прислал повреждённое видео')
      // A copy, so that nobody who keeps a packet keeps all that arrived with it.
      const data = new Uint8Array(yield length)
      const config = top >= CONFIG
      const pts = (top % KEY_FRAME) * 2 ** 32 + header.readUInt32BE(4)
      const sps = config && findSps(data)
      const size = sps && spsSize(sps)
      // The phone was turned.
      if (size && fits(size) && (size.w !== this.size.w || size.h !== this.size.h)) this.resize(size)
      this.onPacket({ config, key: (top & KEY_FRAME) !== 0, pts, data })
    }
  }

  private resize(size: Size) {
    if (!fits(size)) throw new Error('телефон прислал повреждённое видео')
    this.size = size
    this.onSize(size)
  }
}
