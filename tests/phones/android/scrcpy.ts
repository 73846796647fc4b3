// The phone's side of the scrcpy server: one socket for the film, one for touches and keys.

import type { Duplex } from 'node:stream'
import type { Film } from './film.ts'

const FRAME_MS = 1000 / 30
const RESET_VIDEO = 17
const CONFIG = 1n << 63n
const KEY_FRAME = 1n << 62n

/** How long the first message in the bytes is; nothing when it is not whole yet. */
function messageLength(bytes: Buffer): number | undefined {
  const fixed = { 0: 14, 2: 32, 3: 21, 4: 2, 5: 1, 17: 1 }[bytes[0]!]
  if (fixed) return fixed
  const [lengthAt, head] = { 1: [1, 5], 9: [10, 14], 16: [1, 2] }[bytes[0]!] ?? []
  if (!lengthAt || !head) throw new Error(`unknown message ${bytes.toString('hex')}`)
  if (bytes.length < head) return undefined
  return head + (bytes[0] === 16 ? bytes[1]! : bytes.readUInt32BE(lengthAt))
}

export interface ScreenEvents {
  film(): Film
  /** Each message, whole. */
  onMessage(message: Buffer): void
  /** A picture leaves, with this time stamp. */
  onPicture(pts: number): void
  /** What is wrong with the video. */
  fault(): 'garbage' | 'huge' | undefined
}

/** Shows the film to whoever connects, first for the video, then for the control. `onEnd`: one of them has left. */
export function createScreen({ film, onMessage, onPicture, fault }: ScreenEvents, onEnd: () => void) {
  let video: Duplex | undefined
  let control: Duplex | undefined
  let timer: NodeJS.Timeout | undefined
  let shown: Film | undefined
  let next = 0
  let sent = 0

  function sendPacket(flags: bigint, data: Buffer) {
    const header = Buffer.alloc(12)
    header.writeBigUInt64BE(flags | BigInt(Math.round(sent * FRAME_MS * 1000)))
    header.writeUInt32BE(data.length, 8)
    video?.write(Buffer.concat([header, data]))
  }

  function showNext() {
    const now = film()
    // Like a real encoder, it starts anew for another size.
    if (shown !== now) {
      shown = now
      next = 0
      sendPacket(CONFIG, now.config)
    }
    const frame = now.frames[next++ % now.frames.length]!
    sendPacket(frame.key ? KEY_FRAME : 0n, frame.data)
    onPicture(Math.round(sent * FRAME_MS * 1000))
    sent++
  }

  function begin() {
    if (!video) return
    if (fault() === 'garbage') return void video.write(Buffer.alloc(5000, 0xa7))
    const { w, h } = film()
    const head = Buffer.alloc(76)
    head.write('Test phone')
    head.write('h264', 64)
    head.writeUInt32BE(w, 68)
    head.writeUInt32BE(h, 72)
    video.write(head)
    const start = performance.now()
    const play = () => {
      if (fault() === 'huge') return void video?.write(Buffer.alloc(12, 0x7f))
      // Timers come late; the film keeps its speed all the same.
      while (sent * FRAME_MS <= performance.now() - start) showNext()
      timer = setTimeout(play, sent * FRAME_MS - (performance.now() - start))
    }
    play()
  }

  function readControl(stream: Duplex) {
    let bytes = Buffer.alloc(0)
    stream.on('data', (piece: Buffer) => {
      bytes = Buffer.concat([bytes, piece])
      for (let length = 0; bytes.length > 0; bytes = bytes.subarray(length)) {
        length = messageLength(bytes) ?? Number.POSITIVE_INFINITY
        if (length > bytes.length) return
        const message = Buffer.from(bytes.subarray(0, length))
        if (message[0] === RESET_VIDEO) shown = undefined
        onMessage(message)
      }
    })
  }

  function close() {
    clearTimeout(timer)
    video?.destroy()
    control?.destroy()
  }

  return {
    close,
    connect(stream: Duplex): boolean {
      if (control) return false
      stream.once('close', onEnd)
      if (video) {
        control = stream
        readControl(stream)
        begin()
      } else {
        video = stream
        video.resume().write(Buffer.of(0))
      }
      return true
    },
  }
}
