// The rollout files of Codex: one JSON object a line, the first of them the session's own record.

import { isRecord, objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { asTitle, type Json } from '../fields.ts'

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
  forked_from_id?: string
  /** The session's file goes on from these lines of another. */
  history_base?: { thread_id: string; end_ordinal_exclusive: number }
  git?: { branch?: string }
}

/** The newest version whose files were checked; what a written file claims when no other is known. */
export const CODEX_VERIFIED_VERSION = '0.147.0'

/** The session's own record, from the beginning of its file. */
export function parseMeta(head: string): CodexSessionMeta | undefined {
  const first = parsedOrNothing(head.split('\n').find((line) => line.trim()) ?? '')
  return isRecord(first) && first.type === 'session_meta' && isRecord(first.payload) ? first.payload : undefined
}

export function sourceOf({ source }: CodexSessionMeta): string | undefined {
  if (typeof source === 'string') return source
  return isRecord(source) ? 'subagent' : undefined
}

/** The model gets the "response_item" lines; the "event_msg" lines are what Codex shows of the past. */
export const rolloutLine = (
  timestamp: string,
  type: 'session_meta' | 'response_item' | 'event_msg',
  payload: Json,
) => ({
  timestamp,
  type,
  payload,
})

/** Codex tells the model of its surroundings in the user's name. */
const SYSTEM_USER_PREFIXES = ['<recommended_plugins>', '<environment_context>', '# AGENTS.md']

export const isInjected = (text: string): boolean =>
  SYSTEM_USER_PREFIXES.some((prefix) => text.trimStart().startsWith(prefix))

export const contentTexts = (content: unknown): string[] =>
  (Array.isArray(content) ? content : [textOrEmpty(content)])
    .map((item) => textOrEmpty(isRecord(item) ? item.text : item))
    .filter(Boolean)

export type Speaker = 'user' | 'assistant'

/** What Codex shows of a line, when that is a message of the user or the model. */
export function shownText(line: Json): { role: Speaker; text: string } | undefined {
  const { type, role, content } = objectOrEmpty(line.payload)
  if (line.type !== 'response_item' || type !== 'message' || (role !== 'user' && role !== 'assistant')) return undefined
  const text = contentTexts(content).join('\n')
  return text && !(role === 'user' && isInjected(text)) ? { role, text } : undefined
}

/** What begins with a tag or a heading is not the user's own. */
export function promptTitle(text: string): string {
  const title = asTitle(text)
  return /^[<#]/.test(title) ? '' : title
}

const CALL_HEAD = /^\[external_agent_tool_call:(.*?)\]/
const CALL_END = '[/external_agent_tool_call]'
const RESULT_HEAD = '[external_agent_tool_result]'
const RESULT_END = '[/external_agent_tool_result]'
const COMMAND = /^description: ?(.*?)\r?\ncommand: ?([\s\S]*)$/

export interface FlatCall {
  name: string
  input?: unknown
  /** what was given where no JSON was */
  inputText?: string
}

/** Tool calls travel as texts between programs that don't know each other's tools. */
export const flattenCall = ({ name, input, inputText }: FlatCall): string =>
  `[external_agent_tool_call: ${name}]\ninput: ${inputText ?? JSON.stringify(input ?? {})}\n${CALL_END}`

export const flattenResult = (text: string): string => `${RESULT_HEAD}\n${text}\n${RESULT_END}`

export function readFlatCall(message: string): FlatCall | undefined {
  const marked = message.trim()
  const head = marked.endsWith(CALL_END) && CALL_HEAD.exec(marked)
  if (!head) return undefined
  const name = head[1]?.trim() || 'tool'
  const body = marked.slice(head[0].length, -CALL_END.length).trim()
  if (body.startsWith('input: ')) {
    const text = body.slice('input: '.length)
    const input = parsedOrNothing(text)
    return input === undefined ? { name, inputText: text } : { name, input }
  }
  if (body.startsWith('file: ')) return { name, input: { file_path: body.slice('file: '.length) } }
  const command = COMMAND.exec(body)
  return command ? { name, input: { description: command[1], command: command[2] } } : { name, inputText: body }
}

export function readFlatResult(message: string): string | undefined {
  const marked = message.trim()
  if (!marked.startsWith(RESULT_HEAD) || !marked.endsWith(RESULT_END)) return undefined
  const body = marked.slice(RESULT_HEAD.length, -RESULT_END.length)
  const opening = ['\r\n', '\n'].find((lineBreak) => body.startsWith(lineBreak)) ?? ''
  const closing = ['\r\n', '\n'].find((lineBreak) => body.endsWith(lineBreak)) ?? ''
  return body.slice(opening.length, body.length - closing.length)
}
