// Reads the items of a conversation, the payloads of "response_item" lines.

import { idOrNothing, isRecord, textOrEmpty } from '#shared/base'
import type { CanonBlock, CanonMessage, ReasoningBlock, ToolCallBlock, ToolResultBlock } from '#shared/programs/canon'
import { type Json, known, type Tally } from '../fields.ts'
import { IMAGE_PLACEHOLDER } from '../messages.ts'
import { contentTexts, isInjected, readFlatCall, readFlatResult } from './format.ts'

export type Item = Pick<CanonMessage, 'role' | 'blocks'>

const NOTE_CHANNELS = [
  ['<skills_instructions>', 'skills'],
  ['<permissions', 'permissions'],
  ['<environment_context>', 'env'],
  ['# AGENTS.md', 'agents_md'],
] as const

function note(text: string): Item {
  const channel = NOTE_CHANNELS.find(([start]) => text.trimStart().startsWith(start))?.[1] ?? 'other'
  return { role: 'system', blocks: [{ type: 'system_note', channel, text }] }
}

const unknownItem = (providerType: string, payload: Json): Item => ({
  role: 'system',
  blocks: [{ type: 'raw', providerType, payload }],
})

const textBlock = (text: string): CanonBlock => ({ type: 'text', text })

function userBlock(item: unknown): CanonBlock[] {
  if (typeof item === 'string') return [textBlock(item)]
  if (!isRecord(item)) return []
  if (typeof item.text === 'string') return [textBlock(item.text)]
  if (item.type === 'input_image' && typeof item.image_url === 'string') {
    return [{ type: 'attachment', kind: 'image', url: item.image_url, placeholder: IMAGE_PLACEHOLDER }]
  }
  return [{ type: 'raw', providerType: `codex:${idOrNothing(item.type) ?? 'content'}`, payload: item }]
}

function outputText(output: unknown): string {
  if (Array.isArray(output)) return contentTexts(output).join('\n')
  if (!isRecord(output)) return String(output ?? '')
  const text = [output.output, output.text].find((field) => typeof field === 'string')
  return text ?? (output.content === undefined ? JSON.stringify(output) : contentTexts(output.content).join('\n'))
}

function reasoning({ summary, encrypted_content }: Json): Item {
  const value = idOrNothing(encrypted_content)
  const block: ReasoningBlock = {
    type: 'reasoning',
    text: contentTexts(summary).join('\n') || undefined,
    opaque: value ? { provider: 'codex', kind: 'encrypted_content', value } : undefined,
  }
  return { role: 'assistant', blocks: [known(block)] }
}

/** For the items of one file, in their order; `seq` is the place that the item's message will have. */
export function createItemReader(skipped: Tally): (item: Json, seq: number) => Item {
  /** The names of the calls without a result. */
  const openCalls = new Map<string, string>()
  /** Calls that travel as texts have no ids: each result belongs to the oldest. */
  const flatCalls: string[] = []

  function call(block: Omit<ToolCallBlock, 'type'>): Item {
    openCalls.set(block.callId, block.name)
    return { role: 'assistant', blocks: [known({ type: 'tool_call', ...block })] }
  }

  function result(block: Omit<ToolResultBlock, 'type'>): Item {
    const name = openCalls.get(block.callId)
    openCalls.delete(block.callId)
    return { role: 'tool', blocks: [known({ type: 'tool_result', ...block, name })] }
  }

  function answer(texts: string[], seq: number): Item {
    const text = texts.join('\n')
    const flatCall = readFlatCall(text)
    if (flatCall) {
      flatCalls.push(`codex-flat-${seq}`)
      return call({ callId: `codex-flat-${seq}`, ...flatCall })
    }
    const output = readFlatResult(text)
    if (output === undefined) return { role: 'assistant', blocks: texts.map(textBlock) }
    return result({ callId: flatCalls.shift() ?? `codex-flat-orphan-${seq}`, text: output })
  }

  function message(item: Json, seq: number): Item {
    const { role, content } = item
    const texts = contentTexts(content)
    if (role === 'assistant') return answer(texts, seq)
    if (role !== 'user' && role !== 'developer') return unknownItem(`message:${idOrNothing(role) ?? 'unknown'}`, item)
    const text = texts.join('\n')
    if (role === 'developer' || isInjected(text)) return note(text)
    return { role, blocks: Array.isArray(content) ? content.flatMap(userBlock) : texts.map(textBlock) }
  }

  return (item, seq) => {
    const nativeCallId = idOrNothing(item.call_id)
    switch (item.type) {
      case 'message':
        return message(item, seq)
      case 'function_call':
      case 'custom_tool_call': {
        const name = [idOrNothing(item.name) ?? 'tool', textOrEmpty(item.namespace)].filter(Boolean).join('@')
        const given = item.arguments ?? item.input
        const inputText = typeof given === 'string' ? given : JSON.stringify(given)
        return call({ callId: nativeCallId ?? `codex-call-${seq}`, name, nativeCallId, inputText })
      }
      case 'function_call_output':
      case 'custom_tool_call_output': {
        const isError = item.status === 'failed' || undefined
        return result({
          callId: nativeCallId ?? `codex-result-${seq}`,
          text: outputText(item.output),
          nativeCallId,
          isError,
        })
      }
      case 'reasoning':
        return reasoning(item)
      default: {
        const type = idOrNothing(item.type) ?? 'unknown'
        skipped.add(`response_item:${type}`)
        return unknownItem(type, item)
      }
    }
  }
}
