import { objectOrEmpty, text, textOrEmpty, wholeNumber } from '#shared/base'
import { addUsage, type ChatUsage, EMPTY_USAGE, TOOL_RESULT_CAP } from '#shared/programs/chats'
import { type Fields, firstText, recordOnly } from '../fields.ts'
import type { Emit } from '../outlet.ts'
import { endedBy, type Outcome } from './errors.ts'

const ARGUMENT_LENGTH = 500

function usageOf({ tokens, cost }: Fields): Partial<ChatUsage> {
  const { input, output, cache } = objectOrEmpty(tokens)
  return {
    inputTokens: wholeNumber(input),
    outputTokens: wholeNumber(output),
    cacheReadTokens: wholeNumber(objectOrEmpty(cache).read),
    cacheCreateTokens: wholeNumber(objectOrEmpty(cache).write),
    costUsd: typeof cost === 'number' && cost > 0 ? cost : 0,
  }
}

/** A part that the model itself has made. */
export const isOfModel = ({ type }: Fields): boolean => type === 'text' || type === 'reasoning' || type === 'tool'

export type TurnReader = ReturnType<typeof createTurnReader>

/**
 * Turns the messages and parts of one turn into events. `known` has the ids of all messages that the session has
 * shown: OpenCode still reports on a turn after its end, and that must not count for the next one.
 */
export function createTurnReader(turnId: string, emit: Emit, known: Set<unknown>) {
  const startedAt = Date.now()
  const messages = new Map<unknown, Fields>()
  /** The text of a reasoning part is what has gone out of it. */
  const parts = new Map<string, { type: unknown; text: string }>()
  const toolStatuses = new Map<string, unknown>()

  function takeTool(part: Fields) {
    const toolId = text(part.callID)
    const name = text(part.tool)
    const state = objectOrEmpty(part.state)
    const { status } = state
    // Until the model has written the call to its end, it has no input.
    if (status === 'pending') return
    if (!toolStatuses.has(toolId)) {
      const input = recordOnly(state.input)
      const arg = (firstText(input?.command, input?.filePath) ?? name).slice(0, ARGUMENT_LENGTH)
      emit({ type: 'tool.start', turnId, toolId, name, verb: 'Выполняю', arg, input })
    }
    const ok = status === 'completed'
    if ((ok || status === 'error') && status !== toolStatuses.get(toolId)) {
      const result = textOrEmpty(ok ? state.output : state.error)
      emit({ type: 'tool.finish', turnId, toolId, ok, text: result.slice(-TOOL_RESULT_CAP) })
    }
    toolStatuses.set(toolId, status)
  }

  /** After a break of the connection a step begins anew, and all of it is said once more. */
  function takeBackUnfinished() {
    const all = [...parts]
    const unfinished = all.slice(all.findLastIndex(([, { type }]) => type === 'step-finish') + 1)
    for (const [msgId, { type }] of unfinished)
      if (type === 'text') emit({ type: 'text.final', turnId, msgId, text: '' })
  }

  return {
    acceptMessage(message: Fields) {
      if (message.role !== 'assistant' || (known.has(message.id) && !messages.has(message.id))) return
      known.add(message.id)
      messages.set(message.id, message)
    },

    acceptPart(part: Fields) {
      const message = messages.get(part.messageID)
      if (!message) return
      if (part.type === 'tool') return takeTool(part)
      const msgId = text(part.id)
      if (part.type === 'step-start' && !parts.has(msgId)) takeBackUnfinished()
      const whole = textOrEmpty(part.text)
      const sent = parts.get(msgId)?.text ?? ''
      // When it makes the conversation shorter, OpenCode tells the model in a message what was said. The user knows that.
      const type = message.summary ? 'summary' : part.type
      parts.set(msgId, { type, text: whole })
      // A text is announced empty, before its pieces.
      if (type === 'text' && whole) emit({ type: 'text.final', turnId, msgId, text: whole })
      if (type !== 'reasoning') return
      const { start, end } = objectOrEmpty(part.time)
      const durationMs = end ? wholeNumber(end) - wholeNumber(start) : undefined
      emit({
        type: 'thinking',
        turnId,
        msgId,
        text: whole.slice(sent.length) || undefined,
        done: Boolean(end),
        durationMs,
      })
    },

    acceptDelta({ partID, field, delta }: Fields) {
      const piece = { turnId, msgId: text(partID), text: textOrEmpty(delta) }
      const part = parts.get(piece.msgId)
      if (!part || field !== 'text') return
      part.text += piece.text
      if (part.type === 'text') emit({ type: 'text.delta', ...piece })
      if (part.type === 'reasoning') emit({ type: 'thinking', ...piece, done: false })
    },

    /** How often the model has said or done something, without its summaries. */
    steps: () => [...parts.values()].filter(isOfModel).length + toolStatuses.size,

    modelHasBegun: () => parts.size + toolStatuses.size > 0,

    /** How the turn has ended if the session is idle now; nothing before the model's first message. */
    outcome(): Outcome | undefined {
      const all = [...messages.values()]
      const last = all.find(({ error }) => error) ?? all.at(-1)
      return last && endedBy(last)
    },

    /** With the last words, which lists and notices show as the answer. */
    summary(): { text?: string; usage: ChatUsage } {
      const sum = [...messages.values()].map(usageOf).reduce<ChatUsage>(addUsage, EMPTY_USAGE)
      const last = [...parts.values()].findLast((part) => part.type === 'text' && part.text.trim())
      const costSource = sum.costUsd > 0 ? 'estimate' : 'unavailable'
      return { text: last?.text, usage: { ...sum, costSource, durationMs: Date.now() - startedAt, turns: 1 } }
    },
  }
}
