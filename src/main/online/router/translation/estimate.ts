import { isRecord, listOrEmpty, onlyObjects, textOrEmpty } from '#shared/base'
import { type Block, blocksOf, systemText } from './blocks.ts'
import type { MessagesRequest } from './request.ts'

/** Between the 4 of English prose and the 3 of code and Russian. */
const CHARS_PER_TOKEN = 3.5
const IMAGE_TOKENS = 1600
/** A document of unknown length, such as a PDF. */
const DOCUMENT_TOKENS = 3000

interface Size {
  chars: number
  tokens: number
}

function addBlock(size: Size, block: Block): void {
  const { type, source, content } = block
  size.chars += textOrEmpty(block.text).length
  if (type === 'image') size.tokens += IMAGE_TOKENS
  if (type === 'tool_use') size.chars += textOrEmpty(block.name).length + JSON.stringify(block.input ?? {}).length
  if (type === 'document') {
    if (isRecord(source) && source.type === 'text') size.chars += textOrEmpty(source.data).length
    else size.tokens += DOCUMENT_TOKENS
  }
  if (type === 'tool_result') for (const inner of blocksOf(content)) addBlock(size, inner)
}

/** About how many input tokens a request has; the service tells the true number only at the end of its answer. */
export function estimateInputTokens({ system, messages, tools }: MessagesRequest): number {
  const size: Size = { chars: systemText(system).length, tokens: 0 }
  for (const message of onlyObjects(messages)) {
    for (const block of blocksOf(message.content)) addBlock(size, block)
  }
  for (const tool of listOrEmpty(tools)) size.chars += JSON.stringify(tool).length
  return Math.max(1, Math.ceil(size.chars / CHARS_PER_TOKEN) + size.tokens)
}
