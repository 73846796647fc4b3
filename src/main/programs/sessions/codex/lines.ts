import { plural } from '#shared/base'
import { type CanonMessage, type ToolCallBlock, type ToolResultBlock, toolCallArguments } from '#shared/programs/canon'
import { type Json, Tally } from '../fields.ts'
import { ownRecords } from '../messages.ts'
import type { CodexWriteOptions } from '../types.ts'
import { flattenCall, flattenResult, rolloutLine, type Speaker, shownText } from './format.ts'

const CALL_KEY_LENGTH = 48
/** Types of lines that belong to the file they stand in. */
const NEVER_COPIED: readonly unknown[] = [undefined, 'session_meta', 'compacted']

const LOSSES = {
  reasoning: (count: number) => `рассуждения не переносятся: ${count} ${plural(count, 'блок', 'блока', 'блоков')}`,
  system_note: (count: number) => `системные врезки не переносятся: ${count} (Codex создаст свои)`,
  raw: (count: number) => `нераспознанных записей провайдера пропущено: ${count}`,
}

const callKey = ({ nativeCallId, callId }: ToolCallBlock | ToolResultBlock): string =>
  (nativeCallId ?? callId)
    .replace(/^call_/, '')
    .replace(/[^\w-]/g, '_')
    .slice(0, CALL_KEY_LENGTH)

function structured(block: ToolCallBlock | ToolResultBlock): Json {
  const key = callKey(block)
  const call_id = `call_${key}`
  if (block.type === 'tool_result')
    return { type: 'function_call_output', id: `fco_${key}`, call_id, output: block.text }
  const [name, namespace] = block.name.split('@')
  const call = { name: name || 'tool', arguments: toolCallArguments(block) || '{}', call_id }
  return { type: 'function_call', id: `fc_${key}`, ...call, ...(namespace && { namespace }) }
}

/** Makes the lines of one write, which all carry its time. */
export function createLineMaker(timestamp: string, options: CodexWriteOptions = {}) {
  const { structuredTools = false, prettyTranscript = true, rawFirst = true } = options
  const drops = new Tally()
  const item = (payload: Json) => rolloutLine(timestamp, 'response_item', payload)

  function mirror(role: Speaker, message: string, images: string[] = []): Json[] {
    const payload =
      role === 'user'
        ? { type: 'user_message', message, images, local_images: [], audio: [], local_audio: [], text_elements: [] }
        : { type: 'agent_message', message, phase: null, memory_citation: null }
    return prettyTranscript ? [rolloutLine(timestamp, 'event_msg', payload)] : []
  }

  const said = (role: Speaker, text: string): Json[] => [
    ...mirror(role, text),
    item({ type: 'message', role, content: [{ type: role === 'user' ? 'input_text' : 'output_text', text }] }),
  ]

  const image = (url: string): Json[] => [
    ...mirror('user', '', [url]),
    item({ type: 'message', role: 'user', content: [{ type: 'input_image', image_url: url }] }),
  ]

  function tool(block: ToolCallBlock | ToolResultBlock): Json[] {
    if (structuredTools) return [item(structured(block))]
    return said('assistant', block.type === 'tool_call' ? flattenCall(block) : flattenResult(block.text))
  }

  function copied({ ordinal: _ordinal, ...line }: Json): Json[] {
    if (NEVER_COPIED.includes(line.type) || (line.type === 'event_msg' && !prettyTranscript)) return []
    const shown = shownText(line)
    return [...(shown ? mirror(shown.role, shown.text) : []), { ...line, timestamp }]
  }

  function rebuilt({ role, blocks, origin }: CanonMessage): Json[] {
    const speaker = role === 'user' || role === 'system' ? 'user' : 'assistant'
    const lines: Json[] = []
    const texts: string[] = []
    /** The texts so far become one message, which these lines follow. */
    const flush = (following: Json[]) => {
      const text = texts.splice(0).filter(Boolean).join('\n')
      lines.push(...(text ? said(speaker, text) : []), ...following)
    }
    for (const block of blocks) {
      if (block.type === 'text') texts.push(block.text)
      else if (block.type === 'tool_call' || block.type === 'tool_result') flush(tool(block))
      else if (block.type === 'reasoning' && block.text) texts.push(`[Рассуждение ${origin.provider}]\n${block.text}`)
      else if (block.type !== 'attachment') drops.add(block.type)
      else if (speaker === 'user' && block.kind === 'image' && block.url) flush(image(block.url))
      else texts.push(block.placeholder || `[вложение${block.name ? ` ${block.name}` : ''}]`)
    }
    flush([])
    return lines
  }

  return {
    said,
    linesOf(message: CanonMessage): Json[] {
      const own = rawFirst ? ownRecords(message, 'codex').flatMap(copied) : []
      return own.length > 0 ? own : rebuilt(message)
    },
    /** What the messages so far have lost. */
    warnings: (): string[] =>
      Object.entries(LOSSES).flatMap(([kind, say]) => (drops.has(kind) ? [say(drops.get(kind) ?? 0)] : [])),
  }
}
