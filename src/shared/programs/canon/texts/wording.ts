// What the three hand-off texts share.

import { cut, foldSpaces } from '#shared/base'
import { HARNESS_CAPS, isHarnessId } from '#shared/programs/harness'
import type { ProviderId } from '#shared/programs/sessions'
import { blocksText, stripHandoffs } from '../messages.ts'
import type { CanonMessage, CanonReport, CanonRole, CanonSession } from '../types.ts'

/** The first line of every hand-off text: by it we know our own texts in the sessions of the programs. */
export const HANDOFF_MARKER = '<!-- yelto:handoff/1 -->'
const MARKER_QUOTE = '[yelto:handoff/1]'

export const OPEN_CALL_PREVIEW = 220
const QUEUE_PREVIEW = 400
const WARNING_PREVIEW = 500

export const CARRY_ON = '- Продолжай работу с того места, где беседа оборвалась'

/** A deploy or a migration outlives the program that started it, and must not be done twice. */
export const CHECK_OPEN_CALLS =
  'Они могли выполниться, а команды могут ещё работать: сначала проверь это. Заново вызывай только то, что не выполнено и уже не работает. Без проверки повторяй лишь чтение.'

export const ROLE_TITLE: Readonly<Record<CanonRole, string>> = {
  user: 'Пользователь',
  assistant: 'Ассистент',
  system: 'Система',
  tool: 'Инструмент',
}

/** Where a text calls a program otherwise than its label does. */
const PROVIDER_LABEL: Readonly<Partial<Record<ProviderId, string>>> = { codex: 'Codex CLI', generic: 'другой CLI' }

/** What a program notes for itself has no label: it is counted too, but nobody misses it. */
const DROP_LABEL: Readonly<Record<string, string>> = {
  reasoning: 'блоки рассуждений (thinking)',
  thinking: 'блоки рассуждений (thinking)',
  sidechains: 'ветки подагентов (сайдчейны)',
  attachments: 'вложения',
  images: 'изображения',
  messages: 'сообщения из середины беседы',
  system_notes: 'служебные врезки прошлого CLI',
  service: 'служебные записи прошлого CLI',
  unparsable: 'повреждённые записи',
  'codex:unparsable': 'повреждённые записи',
  'opencode-parts': 'части сообщений неизвестного вида',
}

const TRUNC_LABEL: Readonly<Record<string, string>> = {
  tool_result: 'результаты инструментов',
  tool_call: 'аргументы вызовов инструментов',
  text: 'текст сообщений',
}

export const labelOf = (labels: Readonly<Record<string, string>>, key: string, otherwise = key): string =>
  Object.hasOwn(labels, key) ? labels[key]! : otherwise

export const providerLabel = (provider: string): string =>
  isHarnessId(provider) ? labelOf(PROVIDER_LABEL, provider, HARNESS_CAPS[provider].label) : provider

export function isHandshake(message: string | Pick<CanonMessage, 'blocks' | 'handoff'>): boolean {
  if (typeof message === 'string') return message.trimStart().startsWith(HANDOFF_MARKER)
  return message.handoff === true || isHandshake(blocksText(message.blocks))
}

export const scrub = (text: string): string => text.replaceAll(HANDOFF_MARKER, MARKER_QUOTE)

export const oneLine = (text: string, limit: number): string => cut(foldSpaces(text), limit)

export const quote = (text: string): string =>
  text
    .split('\n')
    .map((line) => (line ? `> ${line}` : '>'))
    .join('\n')

/** What is empty, false or missing is left out. */
type Piece = string | false | undefined

export const lines = (...pieces: Piece[]): string => pieces.filter(Boolean).join('\n')

export const paragraphs = (pieces: readonly Piece[]): string => pieces.filter(Boolean).join('\n\n')

/** Empty without items. */
export const section = (heading: string, items: readonly string[], lead?: string): string =>
  items.length > 0 ? lines(`## ${heading}`, lead, items.join('\n')) : ''

export const queueLines = ({ pending }: CanonSession): string[] =>
  pending.queuedUserMessages.map((text, index) => `${index + 1}. ${oneLine(text, QUEUE_PREVIEW)}`)

/** The messages without our own hand-off texts, and how many of them are the user's. */
export function realMessages(session: CanonSession): { messages: CanonMessage[]; turns: number } {
  const messages = stripHandoffs(session.messages)
  return { messages, turns: messages.filter(({ role }) => role === 'user').length }
}

function droppedLines(entry: string): string[] {
  const [, kind, count] = /^(.+):\s*(\d+)\s*$/s.exec(entry) ?? []
  if (!kind) return [scrub(`- ${entry}`)]
  const label = labelOf(DROP_LABEL, kind, '')
  return label ? [`- ${label}: ${count}`] : []
}

const lossLines = ({ dropped, truncated, warnings }: CanonReport): string[] => [
  ...dropped.flatMap(droppedLines),
  ...truncated.map(
    ({ kind, count, savedChars }) =>
      `- усечено: ${labelOf(TRUNC_LABEL, kind)} — ${count} шт., срезано ${savedChars} симв.`,
  ),
  ...warnings.map((warning) => `- ${oneLine(warning, WARNING_PREVIEW)}`),
]

export const lossSection = ({ report }: CanonSession): string => section('Что потеряно при переносе', lossLines(report))
