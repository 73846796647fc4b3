import { rm } from 'node:fs/promises'
import { recognize } from '#main/base/ocr'
import { writeTempFile } from '#main/base/platform'
import type { OcrResult } from '#shared/screenshots'

let crops = 0

/** No wider than `width`. */
export async function toJpeg(png: Uint8Array, width: number, quality: number): Promise<Buffer> {
  const { default: sharp } = await import('sharp')
  return sharp(png).resize({ width, withoutEnlargement: true }).jpeg({ quality }).toBuffer()
}

/** The texts in the picture. Rejects where they can't be read. */
export async function readText(png: Uint8Array, signal?: AbortSignal): Promise<OcrResult['blocks']> {
  // The cleaner of temporary files knows the folder and the name, should we not come to delete it.
  const path = await writeTempFile('yelto-shot', `ocr-phone-${process.pid}-${Date.now()}-${crops++}.png`, png)
  try {
    const { ok, blocks, error } = await recognize(path, signal)
    if (!ok) throw new Error(error || 'распознавание не ответило')
    return blocks
  } finally {
    await rm(path, { force: true })
  }
}
