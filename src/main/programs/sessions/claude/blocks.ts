import { idOrNothing, isRecord, objectOrEmpty, onlyObjects, textOrEmpty } from '#shared/base'
import type { CanonBlock } from '#shared/programs/canon'
import { type Json, known } from '../fields.ts'
import { IMAGE_PLACEHOLDER } from '../messages.ts'
import { isNotification, typedCommand, unwrapped } from './user-words.ts'

function partText(part: unknown): string {
  if (!isRecord(part)) return textOrEmpty(part)
  if (part.type === 'text') return textOrEmpty(part.text)
  return part.type === 'image' ? IMAGE_PLACEHOLDER : JSON.stringify(part)
}

function toolResultText(content: unknown): string {
  if (Array.isArray(content)) return content.map(partText).filter(Boolean).join('\n')
  return typeof content === 'string' || content == null ? (content ?? '') : JSON.stringify(content)
}

function imageUrl({ type, media_type, data, url }: Json): string | undefined {
  if (type === 'base64') return idOrNothing(data) && `data:${textOrEmpty(media_type)};base64,${data}`
  return type === 'url' ? idOrNothing(url) : undefined
}

function blockOf(item: Json): CanonBlock {
  switch (item.type) {
    case 'text':
      return { type: 'text', text: textOrEmpty(item.text) }
    case 'thinking': {
      const value = idOrNothing(item.signature)
      const text = textOrEmpty(item.thinking)
      return { type: 'reasoning', text, ...(value && { opaque: { provider: 'claude', kind: 'signature', value } }) }
    }
    case 'tool_use': {
      const callId = textOrEmpty(item.id)
      const name = idOrNothing(item.name) ?? 'tool'
      return { type: 'tool_call', callId, nativeCallId: callId, name, input: item.input }
    }
    case 'tool_result': {
      const callId = textOrEmpty(item.tool_use_id)
      const text = toolResultText(item.content)
      return {
        type: 'tool_result',
        callId,
        nativeCallId: callId,
        text,
        ...(item.is_error === true && { isError: true }),
      }
    }
    case 'image': {
      const source = objectOrEmpty(item.source)
      const image = known({ mime: idOrNothing(source.media_type), url: imageUrl(source) })
      return { type: 'attachment', kind: 'image', ...image, placeholder: IMAGE_PLACEHOLDER }
    }
    default:
      return { type: 'raw', providerType: `claude:${idOrNothing(item.type) ?? 'unknown'}`, payload: item }
  }
}

export function blocksFromContent(content: unknown): CanonBlock[] {
  if (typeof content === 'string') return content ? [{ type: 'text', text: content }] : []
  return onlyObjects(content).map(blockOf)
}

/** What the user said in a record of his, without what Claude Code put around it. */
export const userBlocks = (content: unknown): CanonBlock[] =>
  blocksFromContent(typedCommand(content)).map((block) => {
    if (block.type !== 'text') return block
    if (isNotification(block.text)) return { type: 'system_note', channel: 'other', text: block.text }
    return { ...block, text: unwrapped(block.text) }
  })
