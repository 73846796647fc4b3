import type { Clipboard } from '#desktop'
import { keepPicture } from '#main/window/shell'
import type { Box, ShotFile, ShotOrder } from '#shared/screenshots'
import { writeCrop, writeShot } from './files.ts'
import { cropRegion, type Shot } from './frames.ts'
import { isLikelyProtected, readPicture, toPng } from './picture.ts'

const DATA_URL_HEAD = /^data:image\/\w+;base64,/

/** What the page has drawn its marks and masks into, or else the region as it was on the screen. */
async function pictureOf({ sel, pngBase64 = '' }: Pick<ShotOrder, 'sel' | 'pngBase64'>, shot: Shot) {
  const drawn = Buffer.from(pngBase64.replace(DATA_URL_HEAD, ''), 'base64')
  if (drawn.length > 0) {
    const picture = await readPicture(drawn)
    // The bare region in its place would show what the user has masked.
    if (!picture) throw new Error('картинка с пометками повреждена')
    return { picture, png: drawn }
  }
  if (!shot.frames.has(shot.displayId)) throw new Error(`нет кадра для дисплея ${shot.displayId}`)
  const picture = cropRegion(sel, shot)
  if (!picture) throw new Error('пустое выделение')
  return { picture, png: await toPng(picture) }
}

/** Puts the finished screenshot on the clipboard, into a file, or both; nowhere when the user has left it meanwhile. */
export async function commit(
  order: Pick<ShotOrder, 'sel' | 'action' | 'clipboardText' | 'pngBase64'>,
  shot: Shot,
  clipboard: Pick<Clipboard, 'writeImage'>,
  isCancelled: () => boolean,
): Promise<ShotFile | null> {
  const { action, clipboardText } = order
  const { picture, png } = await pictureOf(order, shot)
  if (isCancelled()) return null
  const { width, height } = picture
  const result: ShotFile = { width, height, ...(isLikelyProtected(picture) && { protected: true }) }
  if (action !== 'clipboard') {
    const path = await (action === 'keep' ? keepPicture(png, 'screen') : writeShot(png))
    Object.assign(result, { path, bytes: png.length })
  }
  if (action === 'clipboard' || action === 'both') await clipboard.writeImage(png, clipboardText)
  return result
}

/** The region as a file for the recogniser: as it was on the screen, without marks. The caller deletes it. */
export async function writeCropForOcr(sel: Box, shot: Shot) {
  const crop = cropRegion(sel, shot)
  if (!crop) return
  return { path: await writeCrop(await toPng(crop, true)), width: crop.width, height: crop.height }
}

export async function copyFileToClipboard(
  path: string,
  text: string | undefined,
  clipboard: Pick<Clipboard, 'writeImage'>,
): Promise<boolean> {
  try {
    const picture = await readPicture(path)
    if (!picture) return false
    await clipboard.writeImage(await toPng(picture), text)
    return true
  } catch {
    return false
  }
}
