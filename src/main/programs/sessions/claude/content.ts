// The content of Claude Code's records for messages that come from elsewhere, or were changed on the way.

import { isRecord, parsedOrNothing } from '#shared/base'
import {
  type AttachmentBlock,
  type CanonBlock,
  type CanonMessage,
  type RawBlock,
  type ToolCallBlock,
  type ToolResultBlock,
  toolCallArguments,
} from '#shared/programs/canon'
import type { Json } from '../fields.ts'
import { IMAGE_DATA } from './pictures.ts'
import { EMPTY_USER_TEXT } from './user-words.ts'

const EMPTY_RESULT_TEXT = '(нет вывода)'

export interface Said {
  role: 'user' | 'assistant'
  content: string | Json[]
}

const textBlock = (text = ''): Json[] => (text ? [{ type: 'text', text }] : [])

/** The model service refuses other characters in the id and the name of a call. */
const acceptable = (text: string): string => text.replace(/[^\w-]/g, '_')

const callIdOf = ({ nativeCallId, callId }: ToolCallBlock | ToolResultBlock): string =>
  acceptable(nativeCallId ?? callId)

function leftOut({ providerType }: RawBlock, warnings: string[]): [] {
  warnings.push(`блок ${providerType} не перенесён в claude`)
  return []
}

function inputOf(call: ToolCallBlock): Json {
  const given = call.input ?? parsedOrNothing(call.inputText ?? '')
  if (isRecord(given)) return given
  const text = toolCallArguments(call)
  return text ? { input: text } : {}
}

function assistantBlock(block: CanonBlock, { origin }: CanonMessage, warnings: string[]): Json[] {
  switch (block.type) {
    case 'reasoning':
      return block.opaque?.provider === 'claude' && block.opaque.kind === 'signature'
        ? [{ type: 'thinking', thinking: block.text ?? '', signature: block.opaque.value }]
        : textBlock(block.text)
    case 'tool_call':
      return [{ type: 'tool_use', id: callIdOf(block), name: acceptable(block.name), input: inputOf(block) }]
    case 'attachment':
      return textBlock(block.placeholder)
    case 'system_note':
      return []
    case 'raw': {
      const { payload } = block
      const own = origin.provider === 'claude' && isRecord(payload) && typeof payload.type === 'string'
      return own ? [payload] : leftOut(block, warnings)
    }
    default:
      return textBlock(block.text)
  }
}

function imageContent({ kind, url = '' }: AttachmentBlock): Json | undefined {
  if (kind !== 'image') return undefined
  const [prefix, media_type] = IMAGE_DATA.exec(url) ?? []
  if (prefix) return { type: 'image', source: { type: 'base64', media_type, data: url.slice(prefix.length) } }
  return /^https?:\/\//i.test(url) ? { type: 'image', source: { type: 'url', url } } : undefined
}

/** A text for the one text of the record, or a block of its own. */
function userPiece(block: CanonBlock, warnings: string[]): (string | Json)[] {
  switch (block.type) {
    case 'tool_call':
      return [`${block.name}: ${toolCallArguments(block)}`]
    case 'tool_result': {
      const content = block.text || EMPTY_RESULT_TEXT
      return [{ type: 'tool_result', tool_use_id: callIdOf(block), content, ...(block.isError && { is_error: true }) }]
    }
    case 'attachment':
      return [imageContent(block) ?? block.placeholder]
    case 'system_note':
      return []
    case 'raw':
      return leftOut(block, warnings)
    default:
      return [block.text ?? '']
  }
}

function byUser(blocks: readonly CanonBlock[], warnings: string[]): Said {
  const pieces = blocks.flatMap((block) => userPiece(block, warnings))
  const text = pieces.filter((piece) => piece && typeof piece === 'string').join('\n\n')
  const others = pieces.filter(isRecord)
  return { role: 'user', content: others.length > 0 ? [...textBlock(text), ...others] : text || EMPTY_USER_TEXT }
}

/** Who says what, record by record. */
export function contentsOf(message: CanonMessage, warnings: string[]): Said[] {
  const { role, blocks } = message
  if (role !== 'assistant') return [byUser(blocks, warnings)]
  // OpenCode keeps a call and its result in one answer. For Claude Code a call stays open until the user's side answers it.
  const calls = new Set(blocks.filter((block) => block.type === 'tool_call').map(({ callId }) => callId))
  const results = blocks.filter((block) => block.type === 'tool_result' && calls.has(block.callId))
  const content = blocks.flatMap((block) => (results.includes(block) ? [] : assistantBlock(block, message, warnings)))
  // The model service refuses an answer that says nothing.
  const answer: Said[] = content.length > 0 ? [{ role, content }] : []
  return results.length > 0 ? [...answer, byUser(results, warnings)] : answer
}
