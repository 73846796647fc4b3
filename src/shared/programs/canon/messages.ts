import type { CanonBlock, CanonMessage, ToolCallBlock } from './types.ts'

/** The arguments of a call as text: compact, unless `indent` is given. */
export function toolCallArguments({ input, inputText }: ToolCallBlock, indent?: number): string {
  if (typeof inputText === 'string') return inputText
  try {
    return JSON.stringify(input, null, indent) ?? ''
  } catch {
    return '' // nested deeper than the stack allows
  }
}

function blockText(block: CanonBlock): string | undefined {
  switch (block.type) {
    case 'tool_call': {
      const args = toolCallArguments(block)
      return args ? `${block.name}: ${args}` : block.name
    }
    case 'attachment':
      return block.placeholder || block.name
    case 'raw':
      return undefined
    default:
      return block.text
  }
}

/** Stored ids and fingerprints are made from this text: changing it breaks every stored conversation. */
export const blocksText = (blocks: readonly CanonBlock[] = []): string =>
  blocks.map(blockText).filter(Boolean).join('\n')

/** The start of `blocksText`, without putting together what follows it. */
export function blocksTextStart(blocks: readonly CanonBlock[], length: number): string {
  let start = ''
  for (const block of blocks) {
    if (start.length >= length) break
    const part = blockText(block)?.slice(0, length)
    if (part) start = start ? `${start}\n${part}` : part
  }
  return start.slice(0, length)
}

export const stripHandoffs = (messages: readonly CanonMessage[]): CanonMessage[] =>
  messages.filter(({ handoff }) => !handoff)

export const renumber = (messages: readonly CanonMessage[]): CanonMessage[] =>
  messages.map((message, seq) => (message.seq === seq ? message : { ...message, seq }))
