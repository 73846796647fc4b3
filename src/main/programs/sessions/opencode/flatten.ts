import { CARRY_LIMITS, type CanonBlock, toolCallArguments } from '#shared/programs/canon'
import { flattenResult } from '../codex/format.ts'

const clamp = (text: string, limit: number): string =>
  text.length <= limit ? text : `${text.slice(0, limit)}\n…[урезано ${text.length - limit} симв.]`

function pieceOf(block: CanonBlock): string {
  switch (block.type) {
    case 'text':
      return block.text
    case 'tool_call': {
      const input = clamp(toolCallArguments(block), CARRY_LIMITS.maxToolCallNoteChars)
      return `[external_agent_tool_call: ${block.name}]\n${input}\n[/external_agent_tool_call]`
    }
    case 'tool_result':
      return flattenResult(clamp(block.text, CARRY_LIMITS.maxToolResultChars))
    case 'attachment':
      // The "path" of a pasted image is the image itself, which is of no use as a text.
      return block.path && !block.path.startsWith('data:') ? `${block.placeholder} ${block.path}` : block.placeholder
    default:
      return ''
  }
}

/** A message as one text: OpenCode keeps no calls of tools that it does not have. */
export function flattenBlocks(blocks: readonly CanonBlock[], warnings: Set<string>): string {
  const count = (kind: CanonBlock['type']) => blocks.filter(({ type }) => type === kind).length
  if (count('reasoning') > 0) warnings.add(`рассуждения не переносятся в opencode: ${count('reasoning')}`)
  if (count('system_note') > 0) warnings.add(`системные врезки не переносятся: ${count('system_note')}`)
  return blocks.map(pieceOf).filter(Boolean).join('\n\n')
}
