import { memo, type ReactNode, useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Spinner, tip } from '#pages/kit/ui'
import { plural } from '#shared/base'
import type { ChatItem } from '#shared/programs/chats'
import { fmtDur } from '../usage.ts'

const OUTPUT_SHOWN = 6000
/** A tool that took less is not worth a number. */
const SLOW_MS = 1500

const TOOL_ICONS: readonly [names: RegExp, icon: IconName][] = [
  [/^(read|notebookread)$/i, 'file'],
  [/^(edit|write|multiedit|notebookedit|filechange|apply_patch)$/i, 'edit'],
  [/^(bash|commandexecution|shell|powershell)$/i, 'terminal'],
  [/^(grep|glob|websearch|ls)$/i, 'search'],
  [/^webfetch$/i, 'browser'],
  [/^(task|agent)$/i, 'sparkle'],
  [/^(askuserquestion|request_user_input)$/i, 'question'],
  [/^mcp_/i, 'plugin'],
]

/** What a step is called once it has ended, well or not. */
const ENDED: Record<string, string> = {
  Читаю: 'Чтение',
  Правлю: 'Правка',
  Пишу: 'Запись',
  Выполняю: 'Команда',
  Ищу: 'Поиск',
  'Ищу файлы': 'Поиск файлов',
  'Ищу в сети': 'Поиск в сети',
  'Ищу инструмент': 'Поиск инструмента',
  Открываю: 'Страница',
  Планирую: 'План',
  Спрашиваю: 'Вопрос',
  Вызываю: 'Вызов',
  Смотрю: 'Просмотр',
  'Запускаю агента': 'Агент',
}

const toolIcon = (name: string): IconName => TOOL_ICONS.find(([names]) => names.test(name))?.[1] ?? 'prompt'

interface FoldProps {
  /** Blank: there is nothing to unfold. */
  text: string
  tooltips: [open: string, closed: string, empty: string]
  state?: 'running' | 'failed' | 'ok'
  className: string
  children: ReactNode
}

/** A row that unfolds its text. Not `disabled` when it has none, which would take its tooltips away too. */
function Fold({ text, tooltips, state, className, children }: FoldProps) {
  const [wanted, setWanted] = useState(false)
  const empty = !/\S/.test(text)
  const open = wanted && !empty
  return (
    <>
      <button
        type="button"
        className="chat-row"
        data-state={state}
        aria-disabled={empty}
        aria-expanded={open}
        tabIndex={empty ? -1 : undefined}
        onClick={() => setWanted(!open && !empty)}
        {...tip(empty ? tooltips[2] : tooltips[open ? 0 : 1])}
      >
        {children}
        {!empty && <Icon name="chevron-down" size={12} className="chat-row-caret" />}
      </button>
      {open && <pre className={className}>{text}</pre>}
    </>
  )
}

function thinkingLabel({ done, durationMs }: ChatItem<'thinking'>): string {
  if (!done) return 'Думает…'
  const seconds = Math.round(durationMs / 1000)
  if (seconds < 1) return 'Подумал'
  return seconds < 60 ? `Думал ${seconds} с` : `Думал ${Math.floor(seconds / 60)} мин ${seconds % 60} с`
}

export const ThinkingFold = ({ item }: { item: ChatItem<'thinking'> }) => (
  <Fold
    text={item.text}
    tooltips={['Свернуть', 'Показать ход мысли', 'Текст мышления не сохраняется']}
    className="chat-thought"
  >
    {item.done ? <Icon name="brain" size={14} /> : <Spinner />}
    <span className="chat-row-name">{thinkingLabel(item)}</span>
  </Fold>
)

export const ToolRow = memo(function ToolRow({ item }: { item: ChatItem<'tool'> }) {
  const { name, verb, arg, output, done, diffStat, startedAt, endedAt = startedAt } = item
  const failed = done && item.ok === false
  const ended = failed ? 'failed' : 'ok'
  return (
    <Fold
      text={output.length > OUTPUT_SHOWN ? `…${output.slice(-OUTPUT_SHOWN)}` : output}
      tooltips={['Свернуть вывод', 'Показать вывод', name || 'Инструмент']}
      state={done ? ended : 'running'}
      className="chat-output"
    >
      {done ? <Icon name={toolIcon(name)} size={14} /> : <Spinner />}
      <span className="chat-row-name">{(done && ENDED[verb]) || verb || name || 'Инструмент'}</span>
      {arg && <code {...tip(arg)}>{arg}</code>}
      {!!diffStat?.add && <small data-tone="run">+{diffStat.add}</small>}
      {!!diffStat?.del && <small data-tone="fail">−{diffStat.del}</small>}
      {failed && <small data-tone="fail">✕</small>}
      {done && endedAt - startedAt >= SLOW_MS && <small>{fmtDur(endedAt - startedAt)}</small>}
    </Fold>
  )
})

function foldLabel(tools: readonly ChatItem<'tool'>[]): string {
  const words = plural(tools.length, 'предыдущий инструмент', 'предыдущих инструмента', 'предыдущих инструментов')
  const failed = tools.filter(({ ok }) => ok === false).length
  return `+${tools.length} ${words}${failed > 0 ? ` · ${failed} с ошибкой` : ''}`
}

export function ToolsFold({ tools }: { tools: readonly ChatItem<'tool'>[] }) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <button type="button" className="chat-row" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Icon name={open ? 'chevron-down' : 'arrow-right'} size={14} />
        <span className="chat-row-name">{open ? 'Свернуть' : foldLabel(tools)}</span>
      </button>
      {open && tools.map((tool) => <ToolRow key={tool.id} item={tool} />)}
    </>
  )
}
