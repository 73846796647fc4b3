import { cut, cutMiddle } from '#shared/base'
import { toolCallArguments } from '../messages.ts'
import type { CanonBlock, CanonMessage, CanonSession } from '../types.ts'
import {
  CARRY_ON,
  CHECK_OPEN_CALLS,
  HANDOFF_MARKER,
  labelOf,
  lines,
  OPEN_CALL_PREVIEW,
  oneLine,
  paragraphs,
  providerLabel,
  queueLines,
  ROLE_TITLE,
  realMessages,
  scrub,
  section,
} from './wording.ts'

export interface DigestOptions {
  maxChars?: number
  /** already quoted for a shell */
  transcriptPath?: string
  /** The source goes on in its own pane, and may work in a copy of the project. */
  copy?: boolean
}

/** The digest is typed into a program as one prompt. */
export const DIGEST_MAX_CHARS = 6000
const DIGEST_MSG_CHARS = 700
const DIGEST_TOOL_CHARS = 240
const HISTORY_HEADING = '## Что было'
/** For the history's heading and the empty lines around it. */
const HISTORY_RESERVE = 15

const SOURCE_GOES_ON =
  'Прежний агент работает там дальше. Если это не твоя папка, его правки лежат только в ней: читай их там, а меняй файлы в своей.'

function digestPiece(block: CanonBlock, shorten: (text: string) => string): string {
  switch (block.type) {
    case 'text':
      return block.text
    case 'tool_call': {
      const args = shorten(toolCallArguments(block))
      return `[инструмент ${block.name}${args && `: ${args}`}]`
    }
    case 'tool_result':
      return `[результат ${block.name || block.callId}${block.isError ? ', ошибка' : ''}: ${shorten(block.text)}]`
    case 'attachment':
      return `[вложение: ${block.placeholder || block.name || block.kind}]`
    default:
      return ''
  }
}

function digestBody({ blocks }: CanonMessage, limited: boolean): string {
  const shorten = (text: string) => (limited ? oneLine(text, DIGEST_TOOL_CHARS) : text)
  const body = scrub(lines(...blocks.map((block) => digestPiece(block, shorten))))
  return limited ? cut(body, DIGEST_MSG_CHARS) : body
}

const digestEntries = (messages: readonly CanonMessage[], limited: boolean): string[] =>
  messages.flatMap((message) => {
    const body = digestBody(message, limited)
    return body ? `### ${labelOf(ROLE_TITLE, message.role)}\n${body}` : []
  })

/** The newest entries that fit `room`, behind a note when some do not. */
function historySection(entries: readonly string[], room: number, path: string): string {
  const note = `[…начало беседы (${entries.length} сообщ.) опущено${path && `, оно есть в ${path}`}]`
  let budget = room - note.length - HISTORY_RESERVE
  const items: string[] = []
  for (const entry of entries.toReversed()) {
    if (entry.length + 2 > budget) break
    budget -= entry.length + 2
    items.unshift(entry)
  }
  if (items.length < entries.length && (items.length > 0 || budget >= note.length)) items.unshift(note)
  return items.length > 0 ? paragraphs([HISTORY_HEADING, ...items]) : ''
}

function closingSections(session: CanonSession, path: string): string {
  const calls = session.pending.openToolCalls.map(
    ({ name, inputPreview }) => `- ${name || '?'}: ${oneLine(inputPreview, OPEN_CALL_PREVIEW)}`,
  )
  return paragraphs([
    section('Незакрытые вызовы', calls, `Прервались без результата. ${CHECK_OPEN_CALLS}`),
    section('Очередь ввода', queueLines(session), 'Пользователь это отправил, но прошлый CLI не обработал:'),
    lines(
      '## Инструкция',
      path && `- Прочитай файл ${path} целиком, прежде чем отвечать: в нём вся беседа без сокращений.`,
      `${CARRY_ON}; историю не переспрашивай.`,
      '- Пересказывать эту врезку пользователю не нужно.',
    ),
  ])
}

/** The first prompt of a program whose sessions we cannot write; never longer than `maxChars`. */
export function renderDigest(session: CanonSession, options: DigestOptions = {}): string {
  const { maxChars = 0, transcriptPath: path = '', copy = false } = options
  const cap = maxChars > 0 ? Math.floor(maxChars) : DIGEST_MAX_CHARS
  const { meta } = session
  const { messages, turns } = realMessages(session)
  const sentences = [
    `Это продолжение беседы, перенесённой сюда YeltoCode (источник: ${providerLabel(meta.sourceProvider || 'generic')}). Не начинай с нуля.`,
    meta.title && `Тема: ${oneLine(meta.title, 160)}.`,
    meta.cwd && `Рабочая папка: ${meta.cwd}.`,
    meta.cwd && copy && SOURCE_GOES_ON,
    `Перенесено ходов: ${turns}, сообщений: ${messages.length}.`,
    path && `Полный транскрипт беседы лежит в файле ${path}.`,
  ]
  const head = paragraphs([HANDOFF_MARKER, sentences.filter(Boolean).join(' ')])
  const closing = closingSections(session, path)

  // Without a message of the user this is -1: the last message alone.
  const lastTurnAt = messages.findLastIndex(({ role }) => role === 'user')
  const lastEntries = digestEntries(messages.slice(lastTurnAt), false)
  let lastTurn = lastEntries.length > 0 ? paragraphs(['## Последний ход', ...lastEntries]) : ''
  const overhead = paragraphs([head, lastTurn, closing]).length
  const history = historySection(digestEntries(messages.slice(0, lastTurnAt), true), cap - overhead, path)

  const whole = () => paragraphs([head, history, lastTurn, closing])
  lastTurn = cutMiddle(lastTurn, Math.max(0, cap - (whole().length - lastTurn.length)))
  return (HANDOFF_MARKER + scrub(whole().slice(HANDOFF_MARKER.length))).slice(0, cap).toWellFormed()
}
