import type { Box, Scale } from '#shared/screenshots'
import type { Size } from './geometry.ts'

export const CHANNELS = 3

/** Pixels without any file format: red, green and blue, row by row. */
export interface Picture extends Size {
  pixels: Uint8Array
}

const PROTECTED_STEP = 16
const PROTECTED_SHARE = 0.98

export const isEmpty = ({ width, height }: Size): boolean => !(width > 0 && height > 0)

/** Almost all of it is black: a program keeps its content from being captured. */
export function isLikelyProtected({ width, height, pixels }: Picture): boolean {
  let samples = 0
  let black = 0
  for (let y = 0; y < height; y += PROTECTED_STEP) {
    for (let x = 0; x < width; x += PROTECTED_STEP) {
      const at = (y * width + x) * CHANNELS
      samples++
      if (pixels[at] === 0 && pixels[at + 1] === 0 && pixels[at + 2] === 0) black++
    }
  }
  return samples > 0 && black / samples > PROTECTED_SHARE
}

/** "#rrggbb"; a place outside counts as the nearest one inside. */
export function pixelHex({ width, height, pixels }: Picture, x: number, y: number): string {
  const inside = (at: number, length: number) => Math.max(0, Math.min(Math.round(at), length - 1)) || 0
  const at = (inside(y, height) * width + inside(x, width)) * CHANNELS
  const rgb = [...pixels.subarray(at, at + CHANNELS)]
  return rgb.length < CHANNELS ? '#000000' : `#${rgb.map((value) => value.toString(16).padStart(2, '0')).join('')}`
}

/** Undefined for an empty region. */
export function cropPicture({ width, pixels }: Picture, { x, y, w, h }: Box): Picture | undefined {
  if (isEmpty({ width: w, height: h })) return
  const cut = new Uint8Array(w * h * CHANNELS)
  for (let row = 0; row < h; row++) {
    const from = ((y + row) * width + x) * CHANNELS
    cut.set(pixels.subarray(from, from + w * CHANNELS), row * w * CHANNELS)
  }
  return { width: w, height: h, pixels: cut }
}

/**
 * Lays `part` over `whole` with its corner at `left` and `top`, which may lie outside. `scale`: pixels of `part` for each
 * of `whole`, where two displays differ in that.
 */
export function layOver(whole: Picture, part: Picture, left: number, top: number, { sx, sy }: Scale): void {
  const first = Math.max(0, left)
  const right = Math.min(whole.width, left + Math.round(part.width / sx))
  const bottom = Math.min(whole.height, top + Math.round(part.height / sy))
  if (first >= right) return
  /** Where in `part` the pixel stands that is seen at this place of `whole`. */
  const within = (at: number, length: number, scale: number) => Math.min(length - 1, Math.floor((at + 0.5) * scale))
  for (let y = Math.max(0, top); y < bottom; y++) {
    const row = within(y - top, part.height, sy) * part.width
    const to = y * whole.width
    if (sx === 1) {
      const from = row + first - left
      whole.pixels.set(
        part.pixels.subarray(from * CHANNELS, (from + right - first) * CHANNELS),
        (to + first) * CHANNELS,
      )
      continue
    }
    for (let x = first; x < right; x++) {
      const from = (row + within(x - left, part.width, sx)) * CHANNELS
      // A list for each of millions of pixels would take a second.
      for (let at = 0; at < CHANNELS; at++) whole.pixels[(to + x) * CHANNELS + at] = part.pixels[from + at]!
    }
  }
}

/** Loaded with the first screenshot. */
const open = async ({ width, height, pixels }: Picture) => {
  const { default: sharp } = await import('sharp')
  return sharp(pixels, { raw: { width, height, channels: CHANNELS } })
}

/** Files for agents and the clipboard; a picture that only a page sees is packed less, and quicker. */
export async function toPng(picture: Picture, forPage = false): Promise<Buffer> {
  return (await open(picture)).png({ compressionLevel: forPage ? 1 : 6 }).toBuffer()
}

export async function toJpeg(picture: Picture, maxSide: number, quality: number): Promise<Buffer> {
  const { width, height } = picture
  const image = await open(picture)
  if (Math.max(width, height) > maxSide) image.resize(width >= height ? { width: maxSide } : { height: maxSide })
  return image.jpeg({ quality }).toBuffer()
}

/** Undefined for what is no picture. */
export async function readPicture(file: Uint8Array | string): Promise<Picture | undefined> {
  const { default: sharp } = await import('sharp')
  try {
    const { data, info } = await sharp(file)
      .removeAlpha()
      .toColourspace('srgb')
      .raw()
      .toBuffer({ resolveWithObject: true })
    return { width: info.width, height: info.height, pixels: data }
  } catch {
    return undefined
  }
}
