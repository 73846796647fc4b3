import { objectOnly, objectOrEmpty, onlyObjects, onlyTexts, parsedOrNothing, textOrEmpty } from '#shared/base'
import type { Provider } from './arguments.ts'

type Fields = Record<string, unknown>

/** A sentence, or the call of a tool as the program writes it. */
type Part = { text: string } | { tool: string; call: Fields }

/** What one record of an agent program's output says. */
export interface Said {
  parts: Part[]
  /** The answer: Claude Code ends with it, and of Codex it is the last message. With a `failure` it is the reason. */
  result?: string
  /** The kind of failure, when the program itself calls its answer one. */
  failure?: string
}

export function saidByClaude({ type, message, result, error, errors, subtype = 'success', is_error }: Fields): Said {
  if (type === 'result') {
    const isFailure = Boolean(is_error) || subtype !== 'success'
    if (!isFailure) return { parts: [], result: textOrEmpty(result) }
    const reason = textOrEmpty(result) || onlyTexts(errors).join('\n')
    return { parts: [], result: reason, failure: textOrEmpty(subtype) || 'error' }
  }
  // Why a turn fails comes as a message too, and then as its result.
  if (type !== 'assistant' || typeof error === 'string') return { parts: [] }
  const parts = onlyObjects(objectOrEmpty(message).content).flatMap((block): Part[] => {
    if (block.type === 'text') return [{ text: textOrEmpty(block.text) }]
    return block.type === 'tool_use' && typeof block.name === 'string' ? [{ tool: block.name, call: block }] : []
  })
  return { parts }
}

const MESSAGES = ['agent_message', 'assistant_message']
const CALLS = ['mcp_tool_call', 'tool_call', 'function_call']

/** Versions of Codex differ in the names of the fields. */
function saidByCodex(record: Fields): Said {
  const item = 'item' in record ? objectOrEmpty(record.item) : record
  const first = (...names: string[]) => names.map((name) => textOrEmpty(item[name])).find(Boolean) ?? ''
  const kind = first('type', 'item_type')
  if (kind === 'turn.failed')
    return { parts: [], result: textOrEmpty(objectOrEmpty(item.error).message), failure: kind }
  if (CALLS.includes(kind)) return { parts: [{ tool: first('name', 'tool'), call: item }] }
  const text = MESSAGES.includes(kind) ? first('text', 'message', 'content') : ''
  return text.trim() ? { parts: [{ text }], result: text } : { parts: [] }
}

const SAID_BY: Readonly<Record<Provider, (record: Fields) => Said>> = { claude: saidByClaude, codex: saidByCodex }

/** Programs also print lines that are no records. */
export const saidIn = (engine: Provider, line: string): Said =>
  SAID_BY[engine](objectOnly(line.trimStart().startsWith('{') && parsedOrNothing(line)) ?? {})

export const sentencesOf = ({ parts }: Said): string[] => parts.flatMap((part) => ('text' in part ? part.text : []))
