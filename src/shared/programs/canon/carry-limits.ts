import { blocksText, renumber, toolCallArguments } from './messages.ts'
import type { CanonBlock, CanonMessage, CanonSession, TruncationRecord } from './types.ts'

export interface CarryLimits {
  maxMessages?: number
  maxChars?: number
  maxToolResultChars?: number
  maxToolCallNoteChars?: number
}

/** What still fits the context of the model that takes the conversation over. */
export const CARRY_LIMITS: Readonly<Required<CarryLimits>> = {
  maxMessages: 400,
  maxChars: 600_000,
  maxToolResultChars: 4000,
  maxToolCallNoteChars: 2000,
}

/** The start of a conversation holds the task; the rest of a budget goes to its end. */
const HEAD_SHARE = 0.2

/** Half a surrogate pair would make the programs and their model services refuse the whole session. */
function headCut(text: string, limit: number): string {
  const mark = `\n[…усечено при переносе, всего ${text.length} симв.]`
  return text.slice(0, Math.max(0, limit - mark.length)).toWellFormed() + mark
}

/** Shortens the long results and arguments of tools, and counts the cuts in `tally`. */
export function cutLongBlocks(message: CanonMessage, limits: CarryLimits, tally: TruncationRecord[]): CanonMessage {
  const { maxToolResultChars = CARRY_LIMITS.maxToolResultChars } = limits
  const { maxToolCallNoteChars = CARRY_LIMITS.maxToolCallNoteChars } = limits

  function counted(kind: TruncationRecord['kind'], text: string, limit: number): string {
    const short = headCut(text, limit)
    if (!tally.some((record) => record.kind === kind)) tally.push({ kind, count: 0, savedChars: 0 })
    const record = tally.find((record) => record.kind === kind)!
    record.count++
    record.savedChars += text.length - short.length
    return short
  }

  const blocks = message.blocks.map((block): CanonBlock => {
    if (block.type === 'tool_result' && block.text.length > maxToolResultChars) {
      const text = counted('tool_result', block.text, maxToolResultChars)
      return { ...block, text, truncated: true, originalLength: block.originalLength ?? block.text.length }
    }
    if (block.type !== 'tool_call') return block
    const note = toolCallArguments(block)
    if (note.length <= maxToolCallNoteChars) return block
    const { type, callId, nativeCallId, name } = block
    return { type, callId, nativeCallId, name, inputText: counted('tool_call', note, maxToolCallNoteChars) }
  })
  return blocks.some((block, index) => block !== message.blocks[index]) ? { ...message, blocks } : message
}

function withinCount(messages: CanonMessage[], most: number): CanonMessage[] {
  if (messages.length <= most) return messages
  const head = Math.floor(most * HEAD_SHARE)
  return [...messages.slice(0, head), ...messages.slice(messages.length - (most - head))]
}

/** How many of the costs, from the first on, fit the budget. */
function fitting(costs: readonly number[], budget: number): number {
  let sum = 0
  const over = costs.findIndex((cost) => {
    sum += cost
    return sum > budget
  })
  return over < 0 ? costs.length : over
}

function withinChars(messages: CanonMessage[], most: number): CanonMessage[] {
  const costs = messages.map(({ blocks }) => blocksText(blocks).length)
  if (fitting(costs, most) === costs.length) return messages
  const headBudget = Math.floor(most * HEAD_SHARE)
  const head = fitting(costs, headBudget)
  const tail = Math.max(1, fitting(costs.slice(head).reverse(), most - headBudget))
  return [...messages.slice(0, head), ...messages.slice(-tail)]
}

/** A result whose call was left out would be refused as a result, so it goes on as text. */
export function orphanResultsAsText(messages: readonly CanonMessage[]): { messages: CanonMessage[]; count: number } {
  const calls = new Set(
    messages.flatMap(({ blocks }) => blocks.flatMap((block) => (block.type === 'tool_call' ? block.callId : []))),
  )
  let count = 0
  const mended = messages.map((message) => {
    const before = count
    const blocks = message.blocks.map((block): CanonBlock => {
      if (block.type !== 'tool_result' || calls.has(block.callId)) return block
      count++
      const name = block.name || block.callId
      return { type: 'text', text: `[перенос: результат инструмента ${name} без вызова]\n${block.text}` }
    })
    return count === before ? message : { ...message, blocks }
  })
  return { messages: mended, count }
}

/** For a session whose long blocks are cut already. Calls may be left without results: seal afterwards. */
export function dropMiddle(session: CanonSession, limits: CarryLimits): CanonSession {
  const { maxMessages = CARRY_LIMITS.maxMessages, maxChars = CARRY_LIMITS.maxChars } = limits
  const report = structuredClone(session.report)
  const kept = withinChars(withinCount(session.messages, maxMessages), maxChars)
  const dropped = session.messages.length - kept.length
  if (dropped === 0) return { ...session, messages: renumber(kept), report }

  report.dropped.push(`messages:${dropped}`)
  report.warnings.push(`беседа не влезла в бюджет переноса, выброшено сообщений из середины: ${dropped}`)
  const { messages, count } = orphanResultsAsText(kept)
  if (count > 0) report.warnings.push(`результатов инструментов без вызова превращено в текст: ${count}`)
  return { ...session, messages: renumber(messages), report }
}
