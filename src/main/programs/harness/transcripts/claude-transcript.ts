import { stat } from 'node:fs/promises'
import { claudeRequest, queuedClaudePrompts, readTailText } from '#main/programs/sessions'
import { isRecord, isText, listOrEmpty, onlyObjects, parsedOrNothing, textOrEmpty } from '#shared/base'
import { isContinuation } from '#shared/programs/harness'
import { fullText } from './plain-text.ts'

const TAIL_BYTES = 512 * 1024
/** A larger tail of the file is read when long tool results push the answer out of the smaller one. */
const TURN_TAIL_BYTES = 1024 * 1024

/** A record or a block as Claude Code writes it; every field may be missing. */
type Json = Readonly<Record<string, unknown>>

export interface CompletedTurn {
  id: string
  text: string
  /** when Claude Code closed the turn */
  committedAt?: number
}

export interface FailedClaudeTurn {
  /** Claude Code's word for what went wrong */
  error: string
  text: string
}

export interface PendingQuestion {
  id: string
  text: string
}

export interface LastExchange {
  ask: string
  answer: string
}

function* linesUpwards(tail: string) {
  for (let end = tail.length; end > 0; ) {
    const start = tail.lastIndexOf('\n', end - 1) + 1
    const line = tail.slice(start, end).trim()
    if (line) yield line
    end = start - 1
  }
}

function* recordsUpwards(tail: string) {
  for (const line of linesUpwards(tail)) {
    // The first line of a tail is cut, the last one may still be written.
    const record = parsedOrNothing(line)
    if (isRecord(record)) yield record
  }
}

const messageOf = ({ message }: Json): Json => (isRecord(message) ? message : {})
const blocksOf = (record: Json): Json[] | undefined => {
  const { content } = messageOf(record)
  return Array.isArray(content) ? onlyObjects(content) : undefined
}
const textsOf = (blocks: readonly Json[] = []): string[] =>
  blocks.flatMap(({ type, text }) => (type === 'text' && isText(text) ? [text] : []))

async function readTail(path: string, bytes = TAIL_BYTES): Promise<string> {
  const { size } = await stat(path)
  return (await readTailText(path, size, bytes)).text
}

function extractLastAssistantText(tail: string): string {
  for (const record of recordsUpwards(tail)) {
    const text = record.type === 'assistant' ? textsOf(blocksOf(record)).join(' ').trim() : ''
    if (text) return text
  }
  return ''
}

/** What the pane was last asked. That it should go on is no request of its own, whoever said it. */
export function extractLastUserText(tail: string): string {
  for (const record of recordsUpwards(tail)) {
    const text = claudeRequest(record)
    if (text && !isContinuation(text)) return text
  }
  return ''
}

export async function lastExchangeFromTranscript(path: string): Promise<LastExchange> {
  const tail = await readTail(path).catch(() => '')
  return { ask: extractLastUserText(tail), answer: extractLastAssistantText(tail) }
}

export const lastAssistantFromTranscript = async (path: string): Promise<string> =>
  fullText(extractLastAssistantText(await readTail(path).catch(() => '')))

/** The answer of the last turn, once Claude Code has closed the turn and nothing of it goes on in the background. */
export function completedClaudeTurn(tail: string): CompletedTurn | undefined {
  let closed: Json | undefined
  for (const line of linesUpwards(tail)) {
    const record = parsedOrNothing(line)
    if (!isRecord(record) || record.type === 'user') return undefined
    if (isEnd(record)) closed ??= record
    if (record.type === 'assistant') return closed && answerOf(record, closed)
  }
  return undefined
}

/** With which error of the model's service the last turn broke off, if it did. */
function failedClaudeTurn(tail: string): FailedClaudeTurn | undefined {
  for (const record of recordsUpwards(tail)) {
    if (record.type === 'user') return undefined
    if (record.type !== 'assistant' || record.isSidechain) continue
    return record.isApiErrorMessage
      ? { error: textOrEmpty(record.error), text: textsOf(blocksOf(record)).join('\n') }
      : undefined
  }
  return undefined
}

/** The answer with this text, of a turn that was closed at this time or later. Others may have followed. */
export function closedClaudeAnswer(tail: string, text: string, since: number): CompletedTurn | undefined {
  let closed: Json | undefined
  for (const record of recordsUpwards(tail)) {
    const answer = record.type === 'assistant' && closed && answerOf(record, closed)
    if (answer && answer.text === text) return answer
    // Between an answer and its end there may be records as old as the answer.
    if (!closed && Date.parse(String(record.timestamp)) < since) return undefined
    if (isEnd(record)) closed ??= record
    else if (record.type === 'assistant' || record.type === 'user') closed = undefined
  }
  return undefined
}

/**
 * Beside a team of agents only the record of the hooks ends a turn. Where they have sent Claude Code back to work, it has a
 * message before it, or tells what they added.
 */
const isEnd = ({ type, subtype, hookAdditionalContext: added }: Json): boolean =>
  type === 'system' &&
  (subtype === 'turn_duration' || (subtype === 'stop_hook_summary' && listOrEmpty(added).length === 0))
/** Something of the turn goes on in the background. */
const goesOn = ({ pendingBackgroundAgentCount: agents, pendingWorkflowCount: workflows }: Json): boolean =>
  Number(agents) > 0 || Number(workflows) > 0

function answerOf(record: Json, closed: Json): CompletedTurn | undefined {
  const blocks = blocksOf(record)
  if (goesOn(closed)) return undefined
  const ended = ['end_turn', 'stop_sequence'].includes(String(messageOf(record).stop_reason))
  if (record.isSidechain || !blocks || !ended || blocks.some(({ type }) => type === 'tool_use')) return undefined
  const text = fullText(textsOf(blocks).join('\n'))
  if (!text || !isText(record.uuid)) return undefined
  const committedAt = Date.parse(String(closed.timestamp))
  return { id: record.uuid, text, ...(committedAt && { committedAt }) }
}

/** What Claude Code asks the human at this moment, with the words before the question and its options. */
export function pendingClaudeQuestion(tail: string): PendingQuestion | undefined {
  const answered = new Set<unknown>()
  const texts: string[] = []
  let asking: Json | undefined
  let question: (Json & { id: string }) | undefined
  for (const record of recordsUpwards(tail)) {
    const blocks = blocksOf(record)
    if (record.type === 'user') {
      if (asking) break
      const results = blocks?.filter(({ type }) => type === 'tool_result') ?? []
      if (results.length === 0) return undefined
      for (const { tool_use_id: id } of results) answered.add(id)
    }
    if (record.type !== 'assistant' || record.isSidechain || !blocks) continue
    // one message may be spread over several records
    asking ??= messageOf(record)
    if (messageOf(record).id !== asking.id) break
    question ??= blocks.findLast(isQuestion)
    texts.unshift(...textsOf(blocks))
  }
  if (!question || answered.has(question.id)) return undefined
  const text = fullText([...texts, ...questionTexts(question)].join('\n'))
  return text ? { id: question.id, text } : undefined
}

const isQuestion = (block: Json): block is Json & { id: string } =>
  block.type === 'tool_use' && block.name === 'AskUserQuestion' && isText(block.id)

function questionTexts({ input }: Json): string[] {
  const asked = onlyObjects(isRecord(input) ? input.questions : undefined)
  return asked
    .flatMap(({ question, options }) => [
      question,
      ...onlyObjects(options).flatMap(({ label, description, preview }) => [label, description, preview]),
    ])
    .filter((text): text is string => isText(text) && text.trim() !== '')
}

/** What sub-agents write is no answer to the human. */
const isSubagentFile = (path: string): boolean => /(?:^|[\\/])subagents[\\/]/i.test(path)

async function fromTail<T>(path: string, bytes: number, read: (tail: string) => T | undefined): Promise<T | undefined> {
  if (!path || isSubagentFile(path)) return undefined
  return readTail(path, bytes).then(read, () => undefined)
}

export const readCompletedClaudeTurn = (path: string): Promise<CompletedTurn | undefined> =>
  fromTail(path, TURN_TAIL_BYTES, completedClaudeTurn)

export const readFailedClaudeTurn = (path: string): Promise<FailedClaudeTurn | undefined> =>
  fromTail(path, TURN_TAIL_BYTES, failedClaudeTurn)

export const readClosedClaudeAnswer = (path: string, text: string, since: number): Promise<CompletedTurn | undefined> =>
  fromTail(path, TURN_TAIL_BYTES, (tail) => closedClaudeAnswer(tail, text, since))

export const readPendingClaudeQuestion = (path: string): Promise<PendingQuestion | undefined> =>
  fromTail(path, TAIL_BYTES, pendingClaudeQuestion)

/** Of the whole turn, however long it is. None when the file can't be read. */
export async function readQueuedClaudePrompts(path: string): Promise<string[]> {
  let queued: string[] | undefined
  for (let bytes = TURN_TAIL_BYTES; !queued; bytes *= 8) {
    const tail = await stat(path)
      .then(({ size }) => readTailText(path, size, bytes))
      .catch(() => undefined)
    queued = tail ? queuedClaudePrompts(tail.text, tail.cut) : []
  }
  return queued
}
