import { setTimeout as sleep } from 'node:timers/promises'
import type { Display, ScreenAccess } from '#desktop'
import { withDeadline } from '#shared/base'
import { dataUrl } from '#shared/platform'
import type { Box, Scale, ShotCrop } from '#shared/screenshots'
import { type DisplayGeom, dipRectToPx, geomOf, toPixels } from './geometry.ts'
import { CHANNELS, cropPicture, isEmpty, layOver, type Picture, pixelHex, toJpeg, toPng } from './picture.ts'

const SHOT_CAPTURE_HARD_MS = 2500
/** A display that changes its mode gives no picture for a moment. */
const RETRY_MS = 120

const PREVIEW_SIDE = 2560
const PREVIEW_QUALITY = 88
const PEEK_RADIUS = 16

/** The frozen picture of one display; it never leaves the main process whole. */
export interface CapturedFrame extends Scale {
  displayId: number
  img: Picture
  physW: number
  physH: number
}

export type Frames = ReadonlyMap<number, CapturedFrame>

export async function captureAll(
  screen: Pick<ScreenAccess, 'capture'>,
  displays: readonly Display[],
  { timeoutMs = SHOT_CAPTURE_HARD_MS }: { timeoutMs?: number } = {},
): Promise<Map<number, CapturedFrame>> {
  /** The user reads why there is no screenshot; what the system said is for the log. */
  const refused = (cause: unknown) => {
    throw new Error('экран не отдал картинку', { cause })
  }
  const capture = () =>
    withDeadline(screen.capture().catch(refused), timeoutMs, () => {
      throw new Error(`экран не снят за ${timeoutMs} мс`)
    })
  let pictures = await capture()
  if (pictures.every(isEmpty)) {
    await sleep(RETRY_MS)
    pictures = await capture()
  }
  const frames = new Map<number, CapturedFrame>()
  for (const { displayId, ...img } of pictures) {
    const display = displays.find(({ id }) => id === displayId)
    if (!display || isEmpty(img)) continue
    const { sx, sy } = geomOf(display, img)
    frames.set(displayId, { displayId, img, physW: img.width, physH: img.height, sx, sy })
  }
  return frames
}

/** What the overlay shows behind the selection. */
export const previewDataUrl = async (
  { img }: CapturedFrame,
  maxSide = PREVIEW_SIDE,
  quality = PREVIEW_QUALITY,
): Promise<string> => dataUrl('image/jpeg', await toJpeg(img, maxSide, quality))

const cropFromFrame = (sel: Box, { img }: CapturedFrame, geom: DisplayGeom): Picture | undefined =>
  cropPicture(img, dipRectToPx(sel, geom, img))

export interface Shot {
  frames: Frames
  geoms: readonly DisplayGeom[]
  displayId: number
}

/**
 * The region as one picture in the pixels of the given display. What lies on other displays is joined to it; where none
 * is, it stays black. Undefined when the display has no picture or the region is empty.
 */
export function cropRegion(sel: Box, { frames, geoms, displayId }: Shot): Picture | undefined {
  const own = geoms.find(({ id }) => id === displayId)
  const frame = frames.get(displayId)
  if (!own || !frame) return
  const touched = geoms.filter((geom) => {
    const { w, h } = dipRectToPx(sel, geom, frames.get(geom.id)?.img)
    return w > 0 && h > 0 && frames.has(geom.id)
  })
  if (touched.every(({ id }) => id === displayId)) return cropFromFrame(sel, frame, own)

  const wanted = toPixels(sel, own)
  const whole = { width: wanted.w, height: wanted.h, pixels: new Uint8Array(wanted.w * wanted.h * CHANNELS) }
  for (const geom of touched) {
    const place = toPixels(geom.bounds, own)
    const scale = { sx: geom.sx / own.sx, sy: geom.sy / own.sy }
    layOver(whole, frames.get(geom.id)!.img, place.x - wanted.x, place.y - wanted.y, scale)
  }
  return whole
}

export async function cropDataUrl(sel: Box, shot: Shot): Promise<ShotCrop | null> {
  const crop = cropRegion(sel, shot)
  return crop
    ? { dataUrl: dataUrl('image/png', await toPng(crop, true)), width: crop.width, height: crop.height }
    : null
}

/** The square around one pixel of a display, for a magnifier. */
export async function peek(frames: Frames, displayId: number, px: number, py: number, r = PEEK_RADIUS) {
  const img = frames.get(displayId)?.img
  if (!img) return null
  const side = 2 * r + 1
  const from = (at: number, length: number) => Math.max(0, Math.min(Math.round(at) - r, length - side))
  const [w, h] = [Math.min(side, img.width), Math.min(side, img.height)]
  const square = cropPicture(img, { x: from(px, img.width), y: from(py, img.height), w, h })
  if (!square) return null
  return { dataUrl: dataUrl('image/png', await toPng(square, true)), width: w, height: h, hex: pixelHex(img, px, py) }
}
