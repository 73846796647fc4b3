import type { PhoneFrame } from '#shared/phone'
import type { PictureDecoder } from './h264.ts'

/**
 * Decodes an iPhone's pictures one at a time. Of those that come meanwhile only the newest is worth the work. `draw` takes
 * the picture over, and closes it.
 */
export function createJpegDecoder(draw: (picture: ImageBitmap) => void): PictureDecoder {
  let next: PhoneFrame | undefined
  let working = false

  async function work() {
    working = true
    for (let frame = next; frame; frame = next) {
      next = undefined
      try {
        draw(await createImageBitmap(new Blob([frame.data as Uint8Array<ArrayBuffer>])))
      } catch {
        // A damaged picture: the next one comes at once.
      }
    }
    working = false
  }

  return {
    take(frame) {
      next = frame
      if (!working) void work()
    },
  }
}
