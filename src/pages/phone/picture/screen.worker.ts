// The thread that decodes and draws a phone's pictures: on the page's own one, keys in terminals would wait for them.

import type { PhoneFrame } from '#shared/phone'
import { createH264Decoder, type PictureDecoder } from './h264.ts'
import { createJpegDecoder } from './jpeg.ts'
import { createPainter } from './painter.ts'

/** The canvas comes first, then the frames. */
export type ToScreen = OffscreenCanvas | PhoneFrame

export type FromScreen =
  /** A picture of this size is on the canvas. */
  | { width: number; height: number }
  /** The stream has to begin anew. */
  | 'lost'
  /** This browser can't decode it. */
  | 'unsupported'

const tell = (message: FromScreen) => self.postMessage(message)

let draw: ReturnType<typeof createPainter>
let decoder: PictureDecoder | undefined

self.onmessage = ({ data }: MessageEvent<ToScreen>) => {
  if (data instanceof OffscreenCanvas) {
    draw = createPainter(data, (width, height) => tell({ width, height }))
    return
  }
  decoder ??=
    data.kind === 'jpeg'
      ? createJpegDecoder(draw)
      : createH264Decoder({ draw, onLost: () => tell('lost'), onUnsupported: () => tell('unsupported') })
  decoder.take(data)
}
