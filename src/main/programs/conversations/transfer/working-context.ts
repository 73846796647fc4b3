// What a program gets when it continues a conversation that a usage limit stopped in another.

import { createHash } from 'node:crypto'
import { isClaudeRecord, SESSION_STORES } from '#main/programs/sessions'
import { objectOrEmpty, textOrEmpty } from '#shared/base'
import {
  blocksText,
  blocksTextStart,
  type CanonMessage,
  type CanonSession,
  orphanResultsAsText,
  renumber,
  stripHandoffs,
} from '#shared/programs/canon'
import { isContinuation } from '#shared/programs/harness'
import type { ProviderId } from '#shared/programs/sessions'
import { CODEX_INJECTED, firstRawRecord, isCompactSummary } from './message-kinds.ts'
import { prepareForWrite } from './prepare.ts'
import type { Run } from './run.ts'

/** A long summary must leave room for the turns after it. */
const TAIL_FLOOR_CHARS = 20_000
const TAIL_LIMITS = { maxMessages: 100_000, maxToolResultChars: 12_000, maxToolCallNoteChars: 4000 }
const ASKS_MAX_CHARS = 12_000
const ASK_MAX_CHARS = 700
/** A longer message only speaks of a limit. */
const NOTICE_MAX_CHARS = 600
const LIMIT_COMMAND = /^<(?:local-command-stdout|command-name)>.*(?:rate-limit-options|continue automatically)/is
/** Codex tells of commands, helpers and skills in the user's name. In markup of the user's own no name is like these. */
const CODEX_RECORD = /^<(?:[a-z]+(?:_[a-z]+)+|skill)[\s>]/

export interface WorkingContext {
  session: CanonSession
  /** messages that are not carried word for word, of `total` */
  omitted: number
  total: number
  compacted: boolean
  lastRequest: string
}

const listOf = (value: unknown) => (Array.isArray(value) ? value.map(objectOrEmpty) : [])

const isCodexCompaction = ({ role, blocks }: CanonMessage): boolean =>
  role === 'system' && blocks.some((block) => block.type === 'system_note' && block.channel === 'compaction')

/** The user's requests, which Codex keeps in the clear beside its encrypted summary. */
const codexRequests = (compaction: CanonMessage): string[] =>
  listOf(objectOrEmpty(firstRawRecord(compaction).payload).replacement_history)
    .filter(({ type, role }) => type === 'message' && role === 'user')
    .map(({ content }) =>
      listOf(content)
        .map(({ text }) => textOrEmpty(text))
        .join('\n')
        .trim(),
    )
    .filter((request) => request && !CODEX_INJECTED.test(request))

function asksMessage({ id, seq, ts, origin }: CanonMessage, requests: readonly string[]): CanonMessage {
  const taken: string[] = []
  let room = ASKS_MAX_CHARS
  for (const request of requests.toReversed()) {
    const line = request.replace(/\s+/g, ' ').slice(0, ASK_MAX_CHARS).toWellFormed()
    room -= line.length
    if (room < 0) break
    taken.unshift(`- ${line}`)
  }
  const earlier = requests.length - taken.length
  const text = [
    'Сводка ранней части беседы. Codex сжал контекст; сама его сводка зашифрована и в другой CLI не переносится.',
    taken.length > 0
      ? 'Запросы пользователя до сжатия, по порядку:'
      : 'Запросов пользователя до сжатия не сохранилось.',
    ...(earlier > 0 ? [`- …ещё ${earlier} более ранних запросов — в полном транскрипте`] : []),
    ...taken,
  ].join('\n')
  return {
    id: `m_ctx_${createHash('sha1').update(id).digest('hex').slice(0, 17)}`,
    role: 'user',
    seq,
    ts,
    blocks: [{ type: 'text', text }],
    origin: { provider: origin.provider, sessionId: origin.sessionId },
    synthetic: true,
  }
}

/** What the limit left in the conversation: the notice, and the echo of the command that answers it. */
export function isLimitArtifact(message: CanonMessage, isLimitLine: Run['isLimitLine']): boolean {
  const { role, blocks, origin } = message
  const plainAnswer = role === 'assistant' && blocks.every(({ type }) => type === 'text')
  const text = plainAnswer || role === 'user' ? blocksTextStart(blocks, 2 * NOTICE_MAX_CHARS).trim() : ''
  if (!text || text.length > NOTICE_MAX_CHARS) return false
  if (role === 'user') return LIMIT_COMMAND.test(text)
  const [line = '', next = ''] = text.split('\n')
  const rules = origin.provider === 'codex' ? 'codex' : 'claude'
  return !!firstRawRecord(message).isApiErrorMessage || isLimitLine(rules, line, next)
}

/** Programs write in the user's name too, also beside his own words. */
const isOfProgram = (text: string): boolean =>
  isClaudeRecord(text) || CODEX_RECORD.test(text) || CODEX_INJECTED.test(text)

function lastUserRequest(messages: readonly CanonMessage[]): string {
  for (const message of messages.toReversed()) {
    if (message.role !== 'user' || message.synthetic || isCompactSummary(message)) continue
    const text = message.blocks
      .map((block) => (block.type === 'text' && !isOfProgram(block.text.trim()) ? block.text : ''))
      .join('\n')
      .trim()
    // To have the agent go on, we write in his name as well.
    if (text && !isContinuation(text)) return text
  }
  return ''
}

/** The conversation from its last compaction on, fitted into the target's budget. */
export async function workingContext(
  session: CanonSession,
  target: ProviderId,
  isLimitLine: Run['isLimitLine'],
): Promise<WorkingContext> {
  const all = stripHandoffs(session.messages)
  const working = all.filter((message) => !isLimitArtifact(message, isLimitLine))
  const at = working.findLastIndex((message) => isCompactSummary(message) || isCodexCompaction(message))
  const point = working[at]
  const head = point && isCodexCompaction(point) ? asksMessage(point, codexRequests(point)) : point

  const maxChars = Math.max(TAIL_FLOOR_CHARS, SESSION_STORES[target].continueBudget - blocksText(head?.blocks).length)
  const tail = orphanResultsAsText(working.slice(at + 1)).messages
  const fitted = await prepareForWrite({ ...session, messages: tail }, { ...TAIL_LIMITS, maxChars })
  const messages = renumber(head ? [head, ...fitted.messages] : fitted.messages)
  return {
    session: { ...fitted, messages },
    omitted: all.length - messages.filter(({ synthetic }) => !synthetic).length,
    total: all.length,
    compacted: point !== undefined,
    lastRequest: lastUserRequest(working),
  }
}
