import { type ImageStorage, type InlineImageHandler, inlineImagesOf } from '../support/widget-inside.ts'

type Size = [width: number, height: number]

/** Pictures whose files stay at hand, so that a click shows them at full size. */
const ORIGINALS_KEPT = 32

/** The add-on makes room for a picture line by line, and a sender may ask for one of a million lines. */
const MAX_HEIGHT_PX = 8192
/** A large screen's worth. The page stands still while it scales a picture, also one of a single pixel, to that size. */
const MAX_PIXELS = 4_000_000

/** The size of a picture in the box that its sender asked for; nothing without a whole box. */
export function fitIipBox(
  width: number,
  height: number,
  boxWidth: number,
  boxHeight: number,
  preserveAspectRatio: number,
): Size | undefined {
  if (![width, height, boxWidth, boxHeight].every((side) => side > 0)) return
  if (preserveAspectRatio === 0) return [boxWidth, boxHeight]
  const factor = Math.min(boxWidth / width, boxHeight / height)
  return [width * factor, height * factor]
}

function sizeInBox({ _header: header, _renderer, _dim: dim }: InlineImageHandler, [w, h]: Size): Size | undefined {
  const { cell, canvas } = _renderer.dimensions?.css ?? {}
  if (!header || !canvas || !cell?.width || !cell.height) return
  const boxWidth = dim(header.width ?? 'auto', canvas.width, cell.width)
  const boxHeight = dim(header.height ?? 'auto', canvas.height, cell.height)
  return fitIipBox(w, h, boxWidth, boxHeight, header.preserveAspectRatio ?? 1)
}

function fileOf({ _dec: decoder, _metrics: metrics }: InlineImageHandler): Blob | undefined {
  const bytes = decoder?.data8
  // A copy: the decoder uses its memory again for the next picture.
  return bytes?.length ? new Blob([new Uint8Array(bytes)], { type: metrics?.mime || 'image/png' }) : undefined
}

/** Fits pictures into their boxes and files their bytes in `originals`, by the number that the add-on gives them. */
export function fitImagesIntoBox(addon: object, originals: Map<number, Blob>): void {
  const inside = inlineImagesOf(addon)
  if (!inside) return
  const { handler, storage } = inside
  const ownSize = handler._resize.bind(handler)
  const add: ImageStorage['addImage'] = storage.addImage.bind(storage)
  let pending: Blob | undefined

  handler._resize = (width, height) => {
    pending = fileOf(handler)
    const [w, h] = sizeInBox(handler, [width, height]) ?? ownSize(width, height)
    const factor = Math.min(1, MAX_HEIGHT_PX / h, Math.sqrt(MAX_PIXELS / (w * h)))
    return [w * factor, h * factor]
  }
  storage.addImage = (image) => {
    const file = pending
    pending = undefined
    add(image)
    if (!file) return
    originals.set(storage._lastId, file)
    for (const id of originals.keys()) {
      if (originals.size <= ORIGINALS_KEPT) break
      originals.delete(id)
    }
  }
}
