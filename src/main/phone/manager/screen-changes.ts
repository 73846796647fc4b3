import type { PhoneFrame } from '#shared/phone'

/** A compressed picture that differs less in length is at rest: a clock's digit, a blinking cursor. */
const JPEG_CHANGE = 0.012
const H264_CHANGE_BYTES = 2500

/** Tells from a phone's compressed frames what happens on its screen, without decoding them. */
export class ScreenChanges {
  /** When anything last moved. */
  movedAt = Date.now()
  /** Another number for each picture; none until the stream has brought one. */
  picture?: number

  private pictures = 0
  private jpegBytes = 0
  private jpeg?: Uint8Array
  /** Of the H.264 frames since the last new picture. */
  private bytesSince = 0

  take(frame: PhoneFrame): void {
    const moves = this.moves(frame)
    if (moves) this.movedAt = Date.now()
    if (this.isSame(frame, moves)) return
    this.pictures += 1
    this.picture = this.pictures
  }

  /** Nobody sees from now on what changes. */
  endStream(): void {
    this.picture = undefined
    this.jpeg = undefined
  }

  private moves(frame: PhoneFrame): boolean {
    if (frame.kind === 'h264') return frame.key || !!frame.config || frame.data.length > H264_CHANGE_BYTES
    const differs = !this.jpegBytes || Math.abs(frame.data.length - this.jpegBytes) > this.jpegBytes * JPEG_CHANGE
    if (differs) this.jpegBytes = frame.data.length
    return differs
  }

  /** Rows that change places leave a JPEG about as long as it was, and while a list slides all H.264 frames are short. */
  private isSame(frame: PhoneFrame, moves: boolean): boolean {
    if (frame.kind === 'jpeg') {
      const before = this.jpeg
      this.jpeg = frame.data
      return before !== undefined && Buffer.compare(before, frame.data) === 0
    }
    this.bytesSince += frame.data.length
    if (!moves && this.bytesSince <= H264_CHANGE_BYTES) return true
    this.bytesSince = 0
    return false
  }
}
