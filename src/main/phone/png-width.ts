const HEADER_BYTES = 24
const WIDTH_AT = 16

/** In pixels, as the picture's header says; 0 for what is no picture. */
export const pngWidth = (png: Buffer): number => (png.length < HEADER_BYTES ? 0 : png.readUInt32BE(WIDTH_AT))
