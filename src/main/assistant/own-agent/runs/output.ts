import { objectOrEmpty, onlyObjects, textOnly, textOrEmpty } from '#shared/base'
import type { AgentRunStep } from '../agent-run.ts'
import { recordOf, toolStep } from './describe-call.ts'

/** What one line of a program's output says. */
export interface ParsedLine {
  steps: AgentRunStep[]
  /** The final answer, as far as the program has told. */
  result?: string
  /** The program itself calls its run a failure. */
  failed?: true
}

const NO_TURNS_LEFT = 'агент использовал все ходы — их число задано в настройках YeltoAgent'

const said = (text: string): AgentRunStep[] => (text.trim() ? [{ kind: 'text', text: text.trim() }] : [])

export function parseClaudeLine(line: string): ParsedLine {
  const record = recordOf(line)
  if (record.type === 'result') {
    const { subtype = 'success', is_error, result } = record
    const failed = is_error === true || subtype !== 'success'
    const reason = subtype === 'error_max_turns' ? NO_TURNS_LEFT : failed ? '' : undefined
    return { steps: [], result: textOnly(result) ?? reason, ...(failed && { failed }) }
  }
  if (record.type !== 'assistant') return { steps: [] }
  const steps = onlyObjects(objectOrEmpty(record.message).content).flatMap((block) => {
    if (block.type === 'text') return said(textOrEmpty(block.text))
    return block.type === 'tool_use' && typeof block.name === 'string' ? [toolStep(block.name, block)] : []
  })
  return { steps }
}

const MESSAGES = ['agent_message', 'assistant_message']
const CALLS = ['mcp_tool_call', 'tool_call', 'function_call']

/** Codex tells of a call when it begins and again when it has ended: `seen` keeps the ids of those already told. */
export function parseCodexLine(line: string, seen: Set<string> = new Set()): ParsedLine {
  const record = recordOf(line)
  const item = 'item' in record ? objectOrEmpty(record.item) : record
  const kind = textOrEmpty(item.type) || textOrEmpty(item.item_type)
  if (MESSAGES.includes(kind)) {
    const text = (textOrEmpty(item.text) || textOrEmpty(item.message)).trim()
    return text ? { steps: said(text), result: text } : { steps: [] }
  }
  if (!CALLS.includes(kind)) return { steps: [] }
  const id = textOrEmpty(item.id)
  if (id && seen.has(id)) return { steps: [] }
  seen.add(id)
  return { steps: [toolStep(textOrEmpty(item.name) || textOrEmpty(item.tool), item)] }
}
