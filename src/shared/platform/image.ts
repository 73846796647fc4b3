import { readFile, stat } from 'node:fs/promises'
import { extensionOf, IMAGE_EXTS, isNetworkPath, mimeFromExt } from '#shared/base'

/** What the picture decoder may scale down; the others are answered as they lie on disk. */
const RASTER_EXTS = new Set(['png', 'jpg', 'jpeg', 'gif', 'bmp', 'ico'])
/** The largest picture that goes to a page unscaled: base64 makes a third more of it. */
const MAX_IMG_RAW = 64 * 1024 * 1024

export type ImageAnswer = { ok: true; dataUrl: string; w?: number; h?: number } | { ok: false; error: string }

const refuse = (error: string): ImageAnswer => ({ ok: false, error })

export const dataUrl = (mime: string, bytes: Uint8Array): string =>
  `data:${mime};base64,${Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')}`

/**
 * A local picture, at most `maxPx` on its longest side; 0 leaves the file's own bytes. Never rejects. `photoType`: how a
 * scaled JPEG is answered. As PNG it is some ten times as large.
 */
export async function readImageData(
  path: string,
  maxPx: number,
  photoType: 'png' | 'jpeg' = 'png',
): Promise<ImageAnswer> {
  const file = path.trim()
  if (!file) return refuse('пустой путь')
  if (isNetworkPath(file)) return refuse('сетевые пути не открываем')
  const ext = extensionOf(file)
  if (!IMAGE_EXTS.has(ext)) return refuse('не изображение')
  const status = await stat(file).catch(() => null)
  if (!status) return refuse('файл не найден')
  if (!status.isFile()) return refuse('не файл')
  if (maxPx > 0 && RASTER_EXTS.has(ext)) {
    const scaled = await scale(file, maxPx, photoType).catch(() => null)
    if (scaled) return scaled
  }
  if (status.size > MAX_IMG_RAW) return refuse('слишком большой файл')
  try {
    return { ok: true, dataUrl: dataUrl(mimeFromExt(ext), await readFile(file)) }
  } catch (error) {
    return refuse((error as Error).message)
  }
}

/** For pictures of the user's: the photos of some phones break their format's rules without harm, as a warning says. */
export async function openPicture(source: string | Buffer) {
  // Loaded here because the terminal daemon shares this layer and never needs a picture.
  const { default: sharp } = await import('sharp')
  return sharp(source, { failOn: 'error' })
}

async function scale(file: string, maxPx: number, photoType: 'png' | 'jpeg'): Promise<ImageAnswer> {
  // The answer has no place for a camera's "this side up", so the picture itself is turned.
  const picture = (await openPicture(file)).autoOrient()
  const { autoOrient, format } = await picture.metadata()
  const { width: w, height: h } = autoOrient
  const factor = Math.min(1, maxPx / Math.max(w, h))
  const side = (length: number) => Math.max(1, Math.round(length * factor))
  const scaled = picture.resize(side(w), side(h), { fit: 'fill' })
  const type = format === 'jpeg' ? photoType : 'png'
  const bytes = await scaled.toFormat(type, type === 'jpeg' ? { quality: 90 } : {}).toBuffer()
  return { ok: true, dataUrl: dataUrl(`image/${type}`, bytes), w, h }
}
