import { openPicture } from '#shared/platform'

/** Tried in this order until the picture is small enough. */
const JPEG_QUALITIES = [82, 62, 45]
/** Base64 is a third longer than its bytes; the rest is margin. */
const DATA_URL_GROWTH = 1.37

export interface EncodedPicture {
  mime: 'image/png' | 'image/jpeg'
  bytes: Buffer
}

// Loaded with the first picture: most starts of the application need none.
const loadSharp = async () => (await import('sharp')).default

/** Empty for a file that the decoder doesn't know. */
export async function pictureSize(path: string): Promise<{ w?: number; h?: number }> {
  try {
    const sharp = await loadSharp()
    const { width, height } = (await sharp(path).metadata()).autoOrient
    return { w: width, h: height }
  } catch {
    return {}
  }
}

/** The smallest encoding of the picture, or the first that fits the budget; rejects when it cannot be decoded. */
export async function encodePicture(source: Buffer, maxSide: number, budget: number): Promise<EncodedPicture> {
  const sharp = await loadSharp()
  const picture = await openPicture(source)
  const { data, info } = await picture
    .autoOrient()
    .resize(maxSide, maxSide, { fit: 'inside', withoutEnlargement: true })
    .raw()
    .toBuffer({ resolveWithObject: true })
  const pixels = () => sharp(data, { raw: { width: info.width, height: info.height, channels: info.channels } })

  let best: EncodedPicture = { mime: 'image/png', bytes: await pixels().png().toBuffer() }
  for (const quality of JPEG_QUALITIES) {
    const bytes = await pixels().jpeg({ quality }).toBuffer()
    if (bytes.length < best.bytes.length) best = { mime: 'image/jpeg', bytes }
    if (best.bytes.length * DATA_URL_GROWTH <= budget) break
  }
  return best
}
