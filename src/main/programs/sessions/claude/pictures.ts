import { dataUrl, openPicture } from '#shared/platform'
import type { AttachmentBlock, CanonBlock, CanonMessage } from '#shared/programs/canon'
import { ownRecords } from '../messages.ts'

export const IMAGE_DATA = /^data:(image\/[\w.+-]+);base64,/
const TYPES: readonly string[] = ['png', 'jpeg', 'gif', 'webp']
/** A larger one is refused as soon as the conversation has many pictures. Claude Code makes them as small itself. */
const MAX_SIDE = 2000
/** In base64. */
const MAX_LENGTH = 5 * 1024 * 1024

async function fittingPicture(url: string): Promise<string> {
  const bytes = Buffer.from(url.replace(IMAGE_DATA, ''), 'base64')
  const picture = await openPicture(bytes)
  const { format, width, height } = await picture.metadata()
  const fits = TYPES.includes(format) && Math.max(width, height) <= MAX_SIDE && url.length <= MAX_LENGTH
  // The type that the address names may be that of a wrong file ending.
  if (fits) return url.startsWith(`data:image/${format};`) ? url : dataUrl(`image/${format}`, bytes)
  const smaller = picture.autoOrient().resize(MAX_SIDE, MAX_SIDE, { fit: 'inside', withoutEnlargement: true })
  return dataUrl('image/jpeg', await smaller.flatten({ background: 'white' }).jpeg({ quality: 90 }).toBuffer())
}

type Picture = AttachmentBlock & { url: string }

const isPicture = (block: CanonBlock): block is Picture =>
  block.type === 'attachment' && !!block.url && IMAGE_DATA.test(block.url)

async function fitted(picture: Picture, warnings: string[]): Promise<CanonBlock> {
  try {
    return { ...picture, url: await fittingPicture(picture.url) }
  } catch {
    warnings.push('картинка не перенесена в claude: её формат не подходит — приложите её как PNG или JPEG')
    return { ...picture, url: '' } // the placeholder goes along
  }
}

/** The model service refuses each further turn of a conversation that has a picture which it doesn't take. */
export async function withFittingPictures(
  messages: readonly CanonMessage[],
  warnings: string[],
): Promise<CanonMessage[]> {
  const result = [...messages]
  for (const [at, message] of messages.entries()) {
    if (!message.blocks.some(isPicture) || ownRecords(message, 'claude').length > 0) continue
    const blocks: CanonBlock[] = []
    // One by one: a large picture takes much memory while it is made smaller.
    for (const block of message.blocks) blocks.push(isPicture(block) ? await fitted(block, warnings) : block)
    result[at] = { ...message, blocks }
  }
  return result
}
