import { idOrNothing, objectOrEmpty, onlyObjects, onlyTexts, textOnly, textOrEmpty, wholeNumber } from '#shared/base'
import {
  type ChatEventBody,
  describeTool,
  diffStatOfInput,
  memoryMark,
  type PermissionKind,
  permissionTitle,
  questionsOf,
  TOOL_RESULT_CAP,
  toolResultText,
  usageOf,
} from '#shared/programs/chats'
import { isCompacting } from '../../engine.ts'
import { HOOK_REFUSED, HOOK_STOPPED, retryText } from '../../failures.ts'
import { elicitedQuestions } from '../elicitation.ts'
import { type Fields, firstText, recordOnly } from '../fields.ts'
import { ELICITATION } from './messages.ts'

interface StreamedBlock {
  kind: 'text' | 'thinking' | 'tool_use'
  id: string
  startedAt: number
  /** A piece of it has gone out. */
  emitted?: boolean
  /** The complete message has taken it over. */
  claimed?: boolean
}

type Reader = (message: Fields, now: number) => ChatEventBody[]

/** The attempt from which on it lasts for seconds. */
const LONG_RETRY = 3

const REQUEST_KINDS = new Map<unknown, PermissionKind>([
  ['AskUserQuestion', 'question'],
  ['ExitPlanMode', 'plan'],
])
const STOP_REASONS: unknown[] = ['aborted_streaming', 'aborted_tools']
export const STOPPED = { status: 'stopped', error: 'Остановлено' } as const

const kindOf = (type: unknown): StreamedBlock['kind'] =>
  type === 'thinking' || type === 'redacted_thinking' ? 'thinking' : type === 'tool_use' ? type : 'text'

type Outcome = Pick<ChatEventBody<'turn.end'>, 'status' | 'error' | 'text'>

/** Behind the hook's words, and as long as it was. */
const REPEATED_PROMPT = /\s*Original prompt: .*$/s

/** Claude Code calls it a success when a hook keeps a message from its model, or ends the turn. */
function endedByHook(result: Fields): Outcome | undefined {
  if (textOrEmpty(objectOrEmpty(result.prompt_ending).kind).endsWith('_by_hook')) {
    return { status: 'error', error: HOOK_REFUSED, text: textOrEmpty(result.result).replace(REPEATED_PROMPT, '') }
  }
  return result.terminal_reason === 'hook_stopped' ? { status: 'error', error: HOOK_STOPPED } : undefined
}

/** `mustCompact`: the conversation was to become shorter, and has not. Claude Code calls that a success. */
function outcomeOf(result: Fields, mustCompact: boolean): Outcome {
  if (result.is_error !== true) {
    if (!mustCompact) return endedByHook(result) ?? { status: 'ok' }
    const error = ['Беседа не сжата', textOrEmpty(result.result)].filter(Boolean).join(': ')
    return { status: 'error', error, text: undefined }
  }
  if (result.subtype === 'error_max_turns') return { status: 'max_turns', error: 'Достигнут предел ходов' }
  if (result.subtype === 'interrupted' || STOP_REASONS.includes(result.terminal_reason)) return STOPPED
  return { status: 'error', error: firstText(result.result, onlyTexts(result.errors)[0]) ?? 'Ход завершился с ошибкой' }
}

const sessionEvent = (init: Fields): ChatEventBody => ({
  type: 'session.init',
  engine: 'claude',
  sessionId: textOrEmpty(init.session_id),
  model: textOnly(init.model),
  permissionMode: textOnly(init.permissionMode),
  tools: Array.isArray(init.tools) ? onlyTexts(init.tools) : undefined,
  cliVersion: textOnly(init.claude_code_version),
})

/** Turns the messages of Claude Code into events. Between turns they carry the id of the last one. */
export function createClaudeStreamParser() {
  const blocks = new Map<number, StreamedBlock>()
  const tools = new Map<string, { name: string; input?: Fields; startedAt: number }>()
  let turnId = ''
  let messageId = ''
  let revision = 0
  let toldOfRetry = false
  /** The user has asked for a shorter conversation, and it is none yet. */
  let mustCompact = false

  const madeUpId = (now: number) => `m${now.toString(36)}`

  const streamed: Reader = (message, now) => {
    const event = objectOrEmpty(message.event)
    const index = Number(event.index) || 0
    const block = blocks.get(index)
    if (event.type === 'message_start') {
      messageId = idOrNothing(objectOrEmpty(event.message).id) ?? madeUpId(now)
      blocks.clear()
    } else if (event.type === 'content_block_start') {
      const kind = kindOf(objectOrEmpty(event.content_block).type)
      blocks.set(index, { kind, id: `${messageId}#${index}`, startedAt: now })
    } else if (event.type === 'content_block_delta' && block) {
      const delta = objectOrEmpty(event.delta)
      const text = delta.type === `${block.kind}_delta` && textOnly(delta[block.kind])
      if (!text) return []
      block.emitted = true
      const piece = { turnId, msgId: block.id, text }
      return [block.kind === 'text' ? { type: 'text.delta', ...piece } : { type: 'thinking', ...piece, done: false }]
    } else if (event.type === 'content_block_stop' && block?.kind === 'thinking' && block.emitted) {
      return [{ type: 'thinking', turnId, msgId: block.id, done: true, durationMs: Math.max(0, now - block.startedAt) }]
    } else if (event.type === 'message_stop') {
      // The connection broke. These come once more, under other ids.
      const { from_block_index: from = Number.POSITIVE_INFINITY } = objectOrEmpty(message.abandoned_blocks)
      return [...blocks].flatMap(([at, { kind, id: msgId }]) =>
        kind === 'text' && at >= Number(from) ? { type: 'text.final', turnId, msgId, text: '' } : [],
      )
    }
    return []
  }

  /** The complete message repeats what was streamed; under another id its text would be shown twice. */
  function claim(kind: StreamedBlock['kind']) {
    const block = [...blocks.values()].find((open) => open.kind === kind && !open.claimed)
    if (block) block.claimed = true
    return block
  }

  /** The turn's end tells what such a message says. */
  const assistant: Reader = ({ message, error }, now) => {
    const { id, content, model } = objectOrEmpty(message)
    if (typeof error === 'string' || (mustCompact && model === '<synthetic>')) return []
    const ownId = firstText(id, messageId) ?? madeUpId(now)
    return onlyObjects(content).flatMap((block, position): ChatEventBody[] => {
      const known = block.type === 'text' || kindOf(block.type) !== 'text'
      const claimed = known && ownId === messageId ? claim(kindOf(block.type)) : undefined
      const msgId = claimed?.id ?? `${ownId}#${position}`
      const text = textOrEmpty(block.text)
      if (block.type === 'text' && text.trim()) return [{ type: 'text.final', turnId, msgId, text }]
      if (block.type === 'thinking' && !claimed?.emitted) {
        return [{ type: 'thinking', turnId, msgId, text: textOrEmpty(block.thinking), done: true, durationMs: 0 }]
      }
      const name = idOrNothing(block.name)
      if (block.type !== 'tool_use' || !name) return []
      const toolId = idOrNothing(block.id) ?? msgId
      const input = recordOnly(block.input)
      tools.set(toolId, { name, input, startedAt: now })
      return [{ type: 'tool.start', turnId, toolId, name, ...describeTool(name, input), input }]
    })
  }

  const toolResults: Reader = ({ message }, now) =>
    onlyObjects(objectOrEmpty(message).content).flatMap((block): ChatEventBody[] => {
      const toolId = idOrNothing(block.tool_use_id)
      if (block.type !== 'tool_result' || !toolId) return []
      const tool = tools.get(toolId)
      tools.delete(toolId)
      const whole = toolResultText(block.content)
      const text = whole.length > TOOL_RESULT_CAP ? `${whole.slice(0, TOOL_RESULT_CAP)}\n…` : whole
      const ok = block.is_error !== true
      const diffStat = tool && ok ? diffStatOfInput(tool.name, tool.input) : undefined
      return [{ type: 'tool.finish', turnId, toolId, ok, text, diffStat, durationMs: tool && now - tool.startedAt }]
    })

  function elicitation(request: Fields, requestId: string): ChatEventBody {
    const { mcp_server_name: server, message, requested_schema: schema, url } = request
    const questions = elicitedQuestions(textOrEmpty(server), textOrEmpty(message), schema, textOrEmpty(url))
    const subject = { kind: 'question', toolName: ELICITATION, title: 'Вопрос', input: request, questions } as const
    return { type: 'permission.request', turnId, requestId, ...subject }
  }

  const permissionRequest: Reader = (message) => {
    const request = objectOrEmpty(message.request)
    const requestId = idOrNothing(message.request_id)
    if (request.subtype === ELICITATION && requestId) return [elicitation(request, requestId)]
    if (request.subtype !== 'can_use_tool' || !requestId) return []
    const toolName = textOrEmpty(request.tool_name)
    const input = recordOnly(request.input)
    const kind = REQUEST_KINDS.get(toolName) ?? 'tool'
    const plan = kind === 'plan' ? textOnly(input?.plan) : undefined
    const planFilePath = kind === 'plan' ? textOnly(input?.planFilePath) : undefined
    const asked: ChatEventBody = {
      type: 'permission.request',
      turnId,
      requestId,
      kind,
      toolId: textOnly(request.tool_use_id),
      toolName,
      title: permissionTitle(kind, toolName, input),
      detail: kind === 'tool' ? describeTool(toolName, input).arg || textOrEmpty(request.description) : undefined,
      input,
      questions: kind === 'question' ? questionsOf(input) : undefined,
      suggestions: Array.isArray(request.permission_suggestions) ? request.permission_suggestions : undefined,
      plan,
      planFilePath,
    }
    return plan ? [{ type: 'plan.revision', turnId, revision: ++revision, text: plan, planFilePath }, asked] : [asked]
  }

  function closeTools(now: number): ChatEventBody[] {
    const open = [...tools]
    tools.clear()
    blocks.clear()
    return open.map(([toolId, tool]) => ({
      type: 'tool.finish',
      turnId,
      toolId,
      ok: false,
      durationMs: now - tool.startedAt,
    }))
  }

  function system(message: Fields): ChatEventBody[] {
    if (message.subtype === 'init') return [sessionEvent(message)]
    if (message.subtype === 'compact_boundary') {
      mustCompact = false
      return memoryMark(turnId, 'compaction')
    }
    if (message.subtype !== 'api_retry' || toldOfRetry || wholeNumber(message.attempt) < LONG_RETRY) return []
    toldOfRetry = true
    const { error_status: status } = message
    return [{ type: 'error', message: retryText('claude', status ? `status ${status}` : 'connection error') }]
  }

  const readers = new Map<unknown, Reader>([
    ['system', system],
    ['stream_event', streamed],
    ['assistant', assistant],
    ['user', toolResults],
    ['control_request', permissionRequest],
    [
      'result',
      (result, now) => [
        ...closeTools(now),
        {
          type: 'turn.end',
          turnId,
          usage: usageOf(result),
          text: textOrEmpty(result.result),
          ...outcomeOf(result, mustCompact),
        },
      ],
    ],
  ])

  return {
    beginTurn(id: string, prompt = '') {
      turnId = id
      mustCompact = isCompacting(prompt)
      toldOfRetry = false
      blocks.clear()
      // Those of a turn of the program's own that was cut off.
      tools.clear()
    },
    /** The work of a sub-agent inside a tool gives no events. */
    feed: (message: Fields, now: number): ChatEventBody[] =>
      idOrNothing(message.parent_tool_use_id) ? [] : (readers.get(message.type)?.(message, now) ?? []),
    /** Fails the tools that are still open, when the turn ends without a result. */
    closeTools,
  }
}
