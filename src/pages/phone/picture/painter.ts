type Picture = VideoFrame | ImageBitmap

const sizeOf = (picture: Picture) =>
  'displayWidth' in picture ? [picture.displayWidth, picture.displayHeight] : [picture.width, picture.height]

/** Decoded by the processor. Those of a graphics card stay there: fetching them would be the slow part. */
const liesInMemory = (picture: Picture): picture is VideoFrame => 'format' in picture && picture.format === 'I420'

/** Draws the newest picture of each display frame: whoever drew them all would fall behind on a busy machine. */
export function createPainter(canvas: OffscreenCanvas, onSize: (width: number, height: number) => void) {
  const context = canvas.getContext('2d', { alpha: false })
  let newest: Picture | undefined
  let drawing = false
  let pixels: ImageData | undefined

  /**
   * `drawImage` takes new memory for each picture, four megabytes that the system has to clear first: 15 ms and more where
   * no graphics card helps. In memory of our own the same takes one.
   */
  async function copyPixels(picture: VideoFrame, width: number, height: number) {
    if (pixels?.width !== width || pixels.height !== height) pixels = new ImageData(width, height)
    await picture.copyTo(pixels.data, { format: 'RGBA', colorSpace: 'srgb' })
    context?.putImageData(pixels, 0, 0)
  }

  async function show(picture: Picture) {
    const [width = 0, height = 0] = sizeOf(picture)
    const turned = canvas.width !== width || canvas.height !== height
    if (turned) Object.assign(canvas, { width, height })
    try {
      if (liesInMemory(picture) && picture.visibleRect?.width === width) await copyPixels(picture, width, height)
      else context?.drawImage(picture, 0, 0, width, height)
    } finally {
      // The decoder stops when too many of its pictures stay open.
      picture.close()
    }
    if (turned) onSize(width, height)
  }

  async function paint() {
    const picture = newest
    newest = undefined
    // A picture that can't be drawn is followed by the next one.
    if (picture) await show(picture).catch((error) => console.error('[phone] картинка не рисуется:', error))
    drawing = newest !== undefined
    if (drawing) requestAnimationFrame(paint)
  }

  return function draw(picture: Picture) {
    newest?.close()
    newest = picture
    if (!drawing) requestAnimationFrame(paint)
    drawing = true
  }
}
