import type { PhoneFrame } from '#shared/phone'
import type { ScrcpyPacket } from './scrcpy/video-reader.ts'

type Listener = (frame: PhoneFrame) => void

/** Hands the phone's pictures to whoever shows them, each with the codec's settings that a decoder still lacks. */
export class FrameFeed {
  private readonly listeners = new Set<{ onFrame: Listener }>()
  private settings: Uint8Array | undefined
  private untold = false

  /** A decoder that begins now needs the settings again. */
  add(onFrame: Listener): () => void {
    const listener = { onFrame }
    this.listeners.add(listener)
    this.untold = true
    return () => this.listeners.delete(listener)
  }

  take({ config, key, pts, data }: ScrcpyPacket): void {
    if (config) {
      this.settings = data
      this.untold = true
      return
    }
    if (this.listeners.size === 0) return
    const frame: PhoneFrame = { kind: 'h264', data, key, pts }
    if (this.untold && this.settings) frame.config = this.settings
    this.untold = false
    for (const { onFrame } of this.listeners) onFrame(frame)
  }
}
