// A request of the Messages API as one of the chat-completions API. Unknown fields and blocks are left out.

import { idOrNothing, isRecord, numberOnly, onlyObjects, text } from '#shared/base'
import {
  type Block,
  blocksOf,
  documentText,
  imagePart,
  type Part,
  systemText,
  textPart,
  textsOf,
  toolResultParts,
} from './blocks.ts'
import { idForModel, newToolId } from './ids.ts'

const MAX_STOPS = 4
const SERVER_SEARCH = /^web_(?:search|fetch)_/
const IMAGE_REFUSED = '[Картинка не передана: неподдерживаемый источник]'

export type MessagesRequest = Record<string, unknown>

export interface RouterTurn {
  model: string
  /** The longest answer that the model gives. */
  maxOutput?: number
  stream: boolean
}

type ChatMessage =
  | { role: 'system'; content: string }
  | { role: 'user'; content: string | Part[] }
  | { role: 'assistant'; content: string | null; tool_calls?: object[] }
  | { role: 'tool'; tool_call_id: string; content: string }

const toolCall = ({ id, name, input }: Block) => ({
  id: idForModel(idOrNothing(id) ?? newToolId()),
  type: 'function',
  function: { name: text(name), arguments: JSON.stringify(input ?? {}) },
})

function assistantMessage(blocks: Block[]): ChatMessage[] {
  const content = textsOf(blocks).join('') || null
  const calls = blocks.filter(({ type }) => type === 'tool_use').map(toolCall)
  if (calls.length > 0) return [{ role: 'assistant', content, tool_calls: calls }]
  return content ? [{ role: 'assistant', content }] : []
}

const userContent = (parts: Part[]): string | Part[] => {
  const texts = textsOf(parts)
  return texts.length === parts.length ? texts.join('\n') : parts
}

/** Tool messages have to follow the calls at once, so they come before what else the user's turn holds. */
function userMessages(blocks: Block[]): ChatMessage[] {
  const messages: ChatMessage[] = []
  const parts: Part[] = []
  const images: Part[] = []
  for (const block of blocks) {
    if (block.type === 'tool_result') {
      const result = toolResultParts(block)
      messages.push({ role: 'tool', tool_call_id: idForModel(text(block.tool_use_id)), content: result.text })
      images.push(...result.images)
    }
    if (block.type === 'text') parts.push(textPart(text(block.text)))
    if (block.type === 'image') parts.push(imagePart(block) ?? textPart(IMAGE_REFUSED))
    if (block.type === 'document') parts.push(textPart(documentText(block)))
  }
  if (images.length > 0) parts.unshift(textPart('Images returned by the tool:'), ...images)
  return parts.length > 0 ? [...messages, { role: 'user', content: userContent(parts) }] : messages
}

function convertMessage({ role, content }: Block): ChatMessage[] {
  const blocks = blocksOf(content)
  if (role === 'assistant') return assistantMessage(blocks)
  if (role !== 'system') return userMessages(blocks)
  const system = textsOf(blocks).filter(Boolean).join('\n\n')
  return system ? [{ role, content: system }] : []
}

/** Tools that the vendor's own servers would run have a type and no schema. */
const convertTools = (tools: unknown) =>
  onlyObjects(tools)
    .filter(({ name, type, input_schema }) => idOrNothing(name) && (input_schema || !type || type === 'custom'))
    .map(({ name, description, input_schema }) => ({
      type: 'function',
      function: {
        name,
        ...(idOrNothing(description) && { description }),
        parameters: isRecord(input_schema) ? input_schema : { type: 'object', properties: {} },
      },
    }))

function convertToolChoice({ type, name }: Block) {
  if (type === 'auto' || type === 'none') return type
  if (type === 'tool' && name) return { type: 'function', function: { name } }
  return type === 'any' || type === 'tool' ? 'required' : undefined
}

function toolFields({ tools, tool_choice }: MessagesRequest) {
  const converted = convertTools(tools)
  if (converted.length === 0) return {}
  const choice = isRecord(tool_choice) ? tool_choice : {}
  return {
    tools: converted,
    tool_choice: convertToolChoice(choice),
    ...(choice.disable_parallel_tool_use === true && { parallel_tool_calls: false }),
  }
}

function outputLimit(asked: unknown, ceiling = 0): number | undefined {
  const wanted = Number(asked)
  if (!Number.isFinite(wanted) || wanted <= 0) return ceiling || undefined
  return ceiling ? Math.min(wanted, ceiling) : wanted
}

/** Fields that are undefined vanish in the JSON text. */
export function toOpenAIRequest(request: MessagesRequest, { model, maxOutput, stream }: RouterTurn) {
  const system = systemText(request.system)
  const stops = Array.isArray(request.stop_sequences) ? request.stop_sequences.filter(idOrNothing) : []
  return {
    model,
    messages: [
      ...(system ? [{ role: 'system', content: system } as const] : []),
      ...onlyObjects(request.messages).flatMap(convertMessage),
    ],
    stream,
    max_tokens: outputLimit(request.max_tokens, maxOutput),
    // The last piece then carries the token counts.
    stream_options: stream ? { include_usage: true } : undefined,
    temperature: numberOnly(request.temperature),
    top_p: numberOnly(request.top_p),
    stop: stops.length > 0 ? stops.slice(0, MAX_STOPS) : undefined,
    ...toolFields(request),
  }
}

/** The vendor's web search that the request cannot do without; the router has none. */
export function requiredServerSearch({ tools, tool_choice }: MessagesRequest): string | undefined {
  const searches = onlyObjects(tools).filter(({ type }) => typeof type === 'string' && SERVER_SEARCH.test(type))
  const chosen = isRecord(tool_choice) && tool_choice.type === 'tool' ? tool_choice.name : undefined
  const named = searches.find(({ name }) => chosen && name === chosen)
  const required = named ?? (convertTools(tools).length === 0 ? searches[0] : undefined)
  return required && (idOrNothing(required.name) ?? text(required.type))
}
