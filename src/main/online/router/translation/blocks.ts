// The content blocks of the Messages API, as far as a chat-completions service takes them.

import { isRecord, onlyObjects, textOnly, textOrEmpty } from '#shared/base'

export type Block = Record<string, unknown>

export type Part = { type: 'text'; text: string } | ImagePart

type ImagePart = { type: 'image_url'; image_url: { url: string } }

export const textPart = (text: string): Part => ({ type: 'text', text })

/** Content comes as a text or as a list of blocks. */
export function blocksOf(content: unknown): Block[] {
  if (typeof content === 'string') return content ? [textPart(content)] : []
  return onlyObjects(content)
}

export const textsOf = (blocks: readonly Block[]): string[] =>
  blocks.flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? text : []))

export const systemText = (system: unknown): string => textsOf(blocksOf(system)).join('\n\n')

/** Nothing for a source that cannot be passed on. */
export function imagePart({ source }: Block): ImagePart | undefined {
  const { type, media_type, data, url } = isRecord(source) ? source : {}
  if (type === 'url' && typeof url === 'string') return { type: 'image_url', image_url: { url } }
  if (type !== 'base64' || typeof data !== 'string') return undefined
  return { type: 'image_url', image_url: { url: `data:${textOnly(media_type) || 'image/png'};base64,${data}` } }
}

export function documentText({ source, title }: Block): string {
  const { type, data, content } = isRecord(source) ? source : {}
  if (type === 'text') return textOrEmpty(data)
  if (type === 'content') {
    return blocksOf(content)
      .map(({ text }) => textOrEmpty(text))
      .join('\n')
  }
  const name = textOrEmpty(title)
  return `[Документ${name && ` «${name}»`} не передан: Yelto Router принимает только текст и картинки]`
}

/** What a tool answered: a tool message takes only text, so its pictures are kept apart. */
export function toolResultParts({ content, is_error }: Block): { text: string; images: ImagePart[] } {
  const texts: string[] = []
  const images: ImagePart[] = []
  for (const block of blocksOf(content)) {
    if (block.type === 'text') texts.push(textOrEmpty(block.text))
    if (block.type === 'document') texts.push(documentText(block))
    if (block.type === 'tool_reference' && block.tool_name) texts.push(`Loaded tool: ${block.tool_name}`)
    const image = block.type === 'image' ? imagePart(block) : undefined
    if (image) images.push(image)
  }
  const text = texts.join('\n')
  if (is_error === true) return { text: `Tool error: ${text || 'unknown error'}`, images }
  return { text: text || (images.length > 0 ? '[image]' : ''), images }
}
