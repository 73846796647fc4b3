interface Size {
  w: number
  h: number
}

const PNG_HEADER_BYTES = 24
const PNG_SIZE_AT = 16

/** In pixels, as the picture's header says; zeros for what is no picture. */
export const pngSize = (png: Buffer): Size =>
  png.length < PNG_HEADER_BYTES
    ? { w: 0, h: 0 }
    : { w: png.readUInt32BE(PNG_SIZE_AT), h: png.readUInt32BE(PNG_SIZE_AT + 4) }

/** The segments that hold the size are numbered so, but for three among them. */
const isFrame = (segment: number): boolean =>
  segment >= 0xc0 && segment <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(segment)

export function jpegSize(jpeg: Uint8Array): Size | undefined {
  const view = new DataView(jpeg.buffer, jpeg.byteOffset, jpeg.byteLength)
  for (let at = 2; at + 9 <= jpeg.length && jpeg[at] === 0xff; at += 2 + view.getUint16(at + 2)) {
    if (isFrame(jpeg[at + 1]!)) return { w: view.getUint16(at + 7), h: view.getUint16(at + 5) }
  }
}
