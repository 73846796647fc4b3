import { CARRY_LIMITS, type CanonBlock, type CanonMessage, toolCallArguments } from '#shared/programs/canon'
import { flattenResult } from '../codex/format.ts'
import type { Tally } from '../fields.ts'

const clamp = (text: string, limit: number): string =>
  text.length <= limit ? text : `${text.slice(0, limit)}\n…[урезано ${text.length - limit} симв.]`

function textOf(block: CanonBlock): string {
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
      // Conversations that were stored by earlier versions have a pasted picture itself for its path.
      return block.path && !block.path.startsWith('data:') ? `${block.placeholder} ${block.path}` : block.placeholder
    default:
      return ''
  }
}

const LOSSES = {
  reasoning: (count: number) => `рассуждения не переносятся в opencode: ${count}`,
  system_note: (count: number) => `системные врезки не переносятся: ${count}`,
  attachment: (count: number) => `вложения не переносятся в opencode, вместо них — пометки: ${count}`,
}

/** What the messages so far have lost, for the user. */
export const lossesOf = (lost: Tally): string[] =>
  Object.entries(LOSSES).flatMap(([kind, say]) => (lost.has(kind) ? say(lost.get(kind) ?? 0) : []))

export interface Said {
  role: 'user' | 'assistant'
  text: string
}

/**
 * A message as texts: OpenCode keeps no calls of tools that it does not have. What the tools answered is the agent's side,
 * though some programs record it as the user's. Nothing for a message that would say nothing.
 */
export function flatten({ role, blocks }: CanonMessage, lost: Tally): Said[] {
  const speaker = role === 'user' || role === 'system' ? 'user' : 'assistant'
  const said: Said[] = []
  for (const block of blocks) {
    if (block.type in LOSSES) lost.add(block.type)
    const text = textOf(block)
    if (!text) continue
    const by = block.type === 'tool_call' || block.type === 'tool_result' ? 'assistant' : speaker
    const last = said.at(-1)
    if (last?.role === by) last.text += `\n\n${text}`
    else said.push({ role: by, text })
  }
  return said
}
