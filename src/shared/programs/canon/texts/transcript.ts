import { toolCallArguments } from '../messages.ts'
import type { CanonBlock, CanonSession } from '../types.ts'
import {
  labelOf,
  lines,
  lossSection,
  OPEN_CALL_PREVIEW,
  oneLine,
  paragraphs,
  providerLabel,
  queueLines,
  quote,
  ROLE_TITLE,
  realMessages,
  section,
} from './wording.ts'

function fenceBlock(text: string, language = ''): string {
  const longest = (text.match(/`{3,}/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2)
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language}\n${text}${text.endsWith('\n') ? '' : '\n'}${fence}`
}

function isoTime(ms: number | undefined): string {
  const at = new Date(typeof ms === 'number' ? ms : Number.NaN)
  return Number.isNaN(at.getTime()) ? '' : at.toISOString()
}

const dotted = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join(' · ')

function transcriptBody(block: CanonBlock): string {
  switch (block.type) {
    case 'text':
      return block.text
    case 'reasoning':
      return block.text
        ? quote(`Рассуждение (в другой CLI не переносится):\n${block.text}`)
        : '_рассуждение: у провайдера сохранена только подпись, текста нет_'
    case 'tool_call': {
      const args = toolCallArguments(block, 2)
      const heading = `**Вызов инструмента \`${block.name}\`** · ${block.callId}`
      return paragraphs([heading, args && fenceBlock(args, /^\s*[{[]/.test(args) ? 'json' : '')])
    }
    case 'tool_result': {
      const heading = dotted(
        `**Результат \`${block.name || block.callId}\`**`,
        block.isError && 'ошибка',
        block.truncated && `усечено, было ${block.originalLength ?? '?'} симв.`,
      )
      return paragraphs([heading, fenceBlock(block.text)])
    }
    case 'attachment':
      return paragraphs([`**Вложение** ${dotted(block.kind, block.name, block.path, block.mime)}`, block.placeholder])
    case 'system_note':
      return quote(`Служебная врезка прошлого CLI (${block.channel}), при переносе не воспроизводится:\n${block.text}`)
    case 'raw':
      return `_нераспознанная запись провайдера: ${block.providerType}_`
  }
}

/** The text of `renderTranscriptMd` message by message, for a conversation too long to be rendered in one go. */
export function* transcriptPieces(session: CanonSession): Generator<string> {
  const { meta, pending } = session
  const { messages, turns } = realMessages(session)
  const updated = isoTime(meta.updatedAt)
  const calls = pending.openToolCalls.map(
    ({ name, callId, inputPreview }) => `- ${name} (${callId}): ${oneLine(inputPreview, OPEN_CALL_PREVIEW)}`,
  )
  yield paragraphs([
    `# ${meta.title || 'Беседа YeltoCode'}`,
    'Полный транскрипт беседы. Файл сгенерирован YeltoCode при переносе беседы между CLI.',
    lines(
      `- Беседа: ${session.conversationId}`,
      `- Источник: ${providerLabel(meta.sourceProvider)}${meta.cliVersion ? ` (${meta.cliVersion})` : ''}`,
      meta.sourceSessionId && `- Сессия источника: ${meta.sourceSessionId}`,
      meta.model && `- Модель: ${meta.model}`,
      meta.cwd && `- Рабочая папка: ${meta.cwd}`,
      meta.gitBranch && `- Ветка: ${meta.gitBranch}`,
      `- Ходов: ${turns}, сообщений: ${messages.length}`,
      updated && `- Обновлено: ${updated}`,
    ),
    lossSection(session),
    section('Незакрытые вызовы', calls),
    section('Очередь ввода', queueLines(session)),
    '---',
    '## Беседа',
  ])
  for (const [index, { role, ts, blocks }] of messages.entries()) {
    const heading = dotted(`### ${index + 1}. ${labelOf(ROLE_TITLE, role)}`, isoTime(ts))
    yield `\n\n${heading}\n\n${paragraphs(blocks.map(transcriptBody)) || '_пусто_'}`
  }
  yield '\n'
}

/** The whole conversation as a Markdown file. */
export const renderTranscriptMd = (session: CanonSession): string => [...transcriptPieces(session)].join('')
