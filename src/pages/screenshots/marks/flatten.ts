import type { Scale } from '#shared/screenshots'
import type { ShotLayer } from './layers.ts'
import { paintLayers } from './paint.ts'

function loadImage(src: string): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const image = new Image()
    image.onload = () => resolve(image)
    image.onerror = () => reject(new Error('не удалось загрузить кроп'))
    image.src = src
  })
}

interface FlattenInput {
  cropDataUrl: string
  cropWidth: number
  cropHeight: number
  layers: readonly ShotLayer[]
  scale: Scale
}

/** The picture with its marks burnt in, as a PNG: whoever gets it can take no mask off. */
export async function flattenShot({
  cropDataUrl,
  cropWidth,
  cropHeight,
  layers,
  scale,
}: FlattenInput): Promise<string> {
  const image = await loadImage(cropDataUrl)
  const canvas = document.createElement('canvas')
  canvas.width = cropWidth
  canvas.height = cropHeight
  const ctx = canvas.getContext('2d')
  if (!ctx) throw new Error('нет 2d-контекста')
  ctx.drawImage(image, 0, 0, cropWidth, cropHeight)
  paintLayers(ctx, layers, scale, cropWidth, cropHeight)
  return canvas.toDataURL('image/png')
}
