// A whole answer of the chat-completions API as a message of the Messages API.

import { idOrNothing, isRecord, onlyObjects, parsedOrNothing, text } from '#shared/base'
import { type CallIds, newMessageId } from './ids.ts'

type Json = Record<string, unknown>

const STOP_REASONS: Partial<Record<string, string>> = {
  length: 'max_tokens',
  tool_calls: 'tool_use',
  function_call: 'tool_use',
  content_filter: 'refusal',
}

export const stopReason = (finish: unknown, sawToolCall: boolean): string =>
  STOP_REASONS[text(finish)] ?? (sawToolCall ? 'tool_use' : 'end_turn')

const countOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : fallback

export function usageOf(usage: unknown, fallbackInput: number) {
  const { prompt_tokens, completion_tokens } = isRecord(usage) ? usage : {}
  return { input_tokens: countOr(prompt_tokens, fallbackInput), output_tokens: countOr(completion_tokens, 0) }
}

/** The service keeps no cache that it would tell of. */
export const NO_CACHE = { cache_creation_input_tokens: 0, cache_read_input_tokens: 0 }

export const firstChoice = ({ choices }: Json): Json | undefined =>
  Array.isArray(choices) && isRecord(choices[0]) ? choices[0] : undefined

/** Content is a text or a list of parts. */
export const textOf = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : onlyObjects(content)
        .map((part) => idOrNothing(part.text) ?? '')
        .join('')

function parseArgs(args: unknown): unknown {
  if (typeof args !== 'string') return isRecord(args) ? args : {}
  return parsedOrNothing(args.trim()) ?? {}
}

function toolUse({ id, function: called }: Json, callId: CallIds) {
  const { name, arguments: args } = isRecord(called) ? called : {}
  return { type: 'tool_use', id: callId(idOrNothing(id)), name: text(name), input: parseArgs(args) }
}

export function fromOpenAIResponse(answer: Json, model: string, callId: CallIds) {
  const choice = firstChoice(answer)
  const message = isRecord(choice?.message) ? choice.message : {}
  const said = textOf(message.content)
  const calls = onlyObjects(message.tool_calls).map((call) => toolUse(call, callId))
  return {
    id: newMessageId(),
    type: 'message',
    role: 'assistant',
    model,
    content: [...(said ? [{ type: 'text', text: said }] : []), ...calls],
    stop_reason: stopReason(choice?.finish_reason, calls.length > 0),
    stop_sequence: null,
    usage: { ...usageOf(answer.usage, 0), ...NO_CACHE },
  }
}
