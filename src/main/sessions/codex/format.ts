// The rollout files of Codex: one JSON object a line, the first of them the session's own record.

import { isRecord } from '#shared/unknown'

export interface CodexSessionMeta {
  id?: string
  session_id?: string
  timestamp?: string
  cwd?: string
  originator?: string
  cli_version?: string
  /** empty and missing mean the same: none */
  model_provider?: string
  /** an object for the thread of a sub-agent */
  source?: string | Readonly<Record<string, unknown>>
  history_mode?: 'legacy' | 'paginated'
  thread_source?: string
  git?: { branch?: string }
}

/** The newest version whose files were checked; what a written file claims when no other is known. */
export const CODEX_VERIFIED_VERSION = '0.147.0'

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The session's own record, from the beginning of its file. */
export function parseMeta(head: string): CodexSessionMeta | undefined {
  const first = parsed(head.split('\n').find((line) => line.trim()) ?? '')
  return isRecord(first) && first.type === 'session_meta' && isRecord(first.payload) ? first.payload : undefined
}

export function sourceOf({ source }: CodexSessionMeta): string | undefined {
  if (typeof source === 'string') return source
  return isRecord(source) ? 'subagent' : undefined
}

const CALL = /^\[external_agent_tool_call:[ \t]*(.*?)\]\s*([\s\S]*?)\s*\[\/external_agent_tool_call\]$/
const RESULT = /^\[external_agent_tool_result\](?:\r?\n)?([\s\S]*?)(?:\r?\n)?\[\/external_agent_tool_result\]$/
const COMMAND = /^description: ?(.*?)\r?\ncommand: ?([\s\S]*)$/

export interface FlatCall {
  name: string
  input?: unknown
  /** what was given where no JSON was */
  inputText?: string
}

/** Tool calls travel as texts between programs that don't know each other's tools. */
export const flattenCall = ({ name, input, inputText }: FlatCall): string =>
  `[external_agent_tool_call: ${name}]\ninput: ${inputText ?? JSON.stringify(input ?? {})}\n[/external_agent_tool_call]`

export const flattenResult = (text: string): string =>
  `[external_agent_tool_result]\n${text}\n[/external_agent_tool_result]`

export function readFlatCall(message: string): FlatCall | undefined {
  const call = CALL.exec(message.trim())
  if (!call) return undefined
  const name = call[1]?.trim() || 'tool'
  const body = call[2] ?? ''
  if (body.startsWith('input: ')) {
    const text = body.slice('input: '.length)
    const input = parsed(text)
    return input === undefined ? { name, inputText: text } : { name, input }
  }
  if (body.startsWith('file: ')) return { name, input: { file_path: body.slice('file: '.length) } }
  const command = COMMAND.exec(body)
  return command ? { name, input: { description: command[1], command: command[2] } } : { name, inputText: body }
}

export const readFlatResult = (message: string): string | undefined => RESULT.exec(message.trim())?.[1]
