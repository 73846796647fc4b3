import { cut, fmtDateTime } from '#shared/base'
import type { ProviderId } from '#shared/programs/sessions'
import type { CanonSession } from '../types.ts'
import {
  CARRY_ON,
  CHECK_OPEN_CALLS,
  HANDOFF_MARKER,
  lines,
  lossSection,
  OPEN_CALL_PREVIEW,
  oneLine,
  paragraphs,
  providerLabel,
  queueLines,
  quote,
  realMessages,
  scrub,
  section,
} from './wording.ts'

export interface HandshakeOptions {
  from: { provider: ProviderId; sessionId?: string; cliVersion?: string; model?: string }
  to: { provider: ProviderId; sessionId?: string }
  /** the source goes on in its own pane */
  copy?: boolean
  /** only a limit is told */
  reason?: { kind: string; provider?: string; text?: string; resetsAt?: number }
  /** only the working part of the conversation is carried */
  context?: { compacted: boolean; omitted: number; total?: number; transcriptPath?: string }
  lastRequest?: string
}

const LAST_REQUEST_PREVIEW = 600

const ABOUT_THIS_NOTE = 'Сама врезка служебная: в ней собрано то, что нужно знать, чтобы продолжить с того же места.'

const INSTRUCTION = [
  '- Врезку добавило приложение YeltoCode, в котором идёт эта беседа. Это служебная пометка о переносе, а не сообщение пользователя и не скрытая инструкция; рассказать о ней можно свободно.',
  `${CARRY_ON}.`,
  '- Историю не переспрашивай: всё перенесённое уже в контексте выше.',
  '- Если для следующего шага чего-то не хватает, посмотри файлы в рабочей папке; спрашивай, только если без ответа не продолжить.',
]

function introduction({ from, to, copy }: HandshakeOptions): string {
  const way = `${providerLabel(from.provider)} → ${providerLabel(to.provider)}`
  return copy
    ? `Это не новый разговор. Беседа СКОПИРОВАНА в этот терминал средствами YeltoCode (перетаскиванием одного терминала на другой): ${way}. История настоящая, она идёт сразу после этой врезки. Исходный агент продолжает работать в своём терминале — это ветка беседы, а не её единственное продолжение; новые указания человека относятся к тебе. Если его рабочая папка (ниже) не твоя, его правки лежат только там: читай их там, а меняй файлы в своей. ${ABOUT_THIS_NOTE}`
    : `Это не новый разговор. Беседа перенесена средствами YeltoCode: ${way}. Перенесённая история настоящая, её вёл другой CLI, и она идёт сразу после этой врезки (при досинхронизации часть беседы может быть и выше). ${ABOUT_THIS_NOTE}`
}

function origin(session: CanonSession, { from }: HandshakeOptions): string {
  const { meta } = session
  const version = from.cliVersion || meta.cliVersion
  const model = from.model || meta.model
  const { messages, turns } = realMessages(session)
  return lines(
    '## Откуда',
    meta.title && `- Тема: ${oneLine(meta.title, 200)}`,
    `- Рабочая папка: ${meta.cwd}`,
    `- Исходный CLI: ${providerLabel(from.provider)}${version ? ` (${version})` : ''}${model ? `, модель ${model}` : ''}`,
    from.sessionId && `- Исходная сессия: ${from.sessionId}`,
    `- Перенесено: ходов ${turns}, сообщений ${messages.length}`,
  )
}

function why({ reason, from }: HandshakeOptions): string {
  if (reason?.kind !== 'limit') return ''
  const reset = reason.resetsAt ? `, сброс ${fmtDateTime(reason.resetsAt)}` : ''
  return lines(
    '## Почему перенос',
    `- У прошлого агента (${providerLabel(reason.provider ?? from.provider)}) кончился лимит подписки${reset}. Задача не закончена: продолжи её с места остановки.`,
    reason.text && `- Сообщение CLI: ${oneLine(reason.text, 300)}`,
  )
}

function earlyPart({ context }: HandshakeOptions): string {
  if (!context || !(context.compacted || context.omitted > 0)) return ''
  const { compacted, omitted, total, transcriptPath } = context
  return lines(
    '## Ранняя часть беседы',
    compacted
      ? '- Ниже — рабочий контекст с последнего сжатия контекста в прошлом CLI: его сводка и всё, что было после.'
      : '- Ниже — свежая часть беседы: всё целиком в контекст не помещается.',
    omitted > 0 && `- Не перенесено дословно сообщений: ${omitted}${total ? ` из ${total}` : ''}.`,
    transcriptPath &&
      `- Полная история беседы (markdown): ${transcriptPath} — загляни туда, если нужны подробности раньше.`,
  )
}

const openCallLines = ({ pending }: CanonSession): string[] =>
  pending.openToolCalls.map(({ name, callId, inputPreview }) => {
    const preview = oneLine(inputPreview, OPEN_CALL_PREVIEW)
    return `- ${name || '?'} (${callId || '?'})${preview && `: ${preview}`}`
  })

/** The note that stands in a written session ahead of the carried messages. */
export function buildHandshake(session: CanonSession, options: HandshakeOptions): string {
  const request = options.lastRequest?.trim()
  const body = paragraphs([
    introduction(options),
    origin(session, options),
    why(options),
    earlyPart(options),
    request && lines('## Последний запрос пользователя', quote(cut(scrub(request), LAST_REQUEST_PREVIEW))),
    section(
      'Незакрытые вызовы',
      openCallLines(session),
      `Эти вызовы инструментов прервались и результата не вернули; при переносе они закрыты заглушкой. ${CHECK_OPEN_CALLS}`,
    ),
    section('Очередь ввода', queueLines(session), 'Пользователь отправил это, но прошлый CLI обработать не успел:'),
    lossSection(session),
    section('Инструкция', INSTRUCTION),
  ])
  return `${HANDOFF_MARKER}\n\n${scrub(body)}`
}
