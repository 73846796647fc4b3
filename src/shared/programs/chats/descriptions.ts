import { objectOrEmpty, text, textOnly, textOrEmpty } from '#shared/base'
import type { ChatQuestion, DiffStat, PermissionKind } from './events.ts'
import type { ChatUsage } from './usage.ts'

// The short Russian labels and summaries that engines put into their events.

export const TOOL_RESULT_CAP = 64_000

const ARGUMENT_LENGTH = 200

const firstLine = (value: string) => (value.split('\n', 1)[0] ?? '').trim().slice(0, ARGUMENT_LENGTH)

type Field = (name: string) => string
type Description = [verb: string, arg?: (field: Field) => string]

const EDIT: Description = ['Правлю', (field) => field('file_path')]
const COMMAND: Description = ['Выполняю', (field) => firstLine(field('command'))]
const SUBAGENT: Description = ['Запускаю агента', (field) => field('description') || firstLine(field('prompt'))]

const TOOLS = new Map<string, Description>([
  ['Read', ['Читаю', (field) => field('file_path')]],
  ['Edit', EDIT],
  ['MultiEdit', EDIT],
  ['Write', ['Пишу', (field) => field('file_path')]],
  ['NotebookEdit', ['Правлю', (field) => field('notebook_path')]],
  ['Bash', COMMAND],
  ['PowerShell', COMMAND],
  ['Grep', ['Ищу', (field) => field('pattern') + (field('path') && ` в ${field('path')}`)]],
  ['Glob', ['Ищу файлы', (field) => field('pattern')]],
  ['WebFetch', ['Открываю', (field) => field('url')]],
  ['WebSearch', ['Ищу в сети', (field) => field('query')]],
  ['Task', SUBAGENT],
  ['Agent', SUBAGENT],
  ['Skill', ['Скилл', (field) => field('skill') || field('name')]],
  ['TodoWrite', ['Планирую']],
  ['AskUserQuestion', ['Спрашиваю']],
  ['EnterPlanMode', ['Планирую']],
  ['ExitPlanMode', ['План готов']],
  ['ToolSearch', ['Ищу инструмент', (field) => field('query')]],
])

const MCP_TOOL = /^mcp__([^_].*?)__(.*)$/s

export function describeTool(name: string, input?: unknown): { verb: string; arg: string } {
  const fields = objectOrEmpty(input)
  const known = TOOLS.get(name)
  if (known) return { verb: known[0], arg: known[1]?.((field) => textOrEmpty(fields[field])) ?? '' }
  const [, server, tool] = MCP_TOOL.exec(name) ?? []
  const firstText = Object.values(fields).find((value) => typeof value === 'string') ?? ''
  return { verb: tool ? `${server} · ${tool}` : name || 'Инструмент', arg: firstLine(firstText) }
}

const countLines = (value: unknown): number => (textOnly(value) ? text(value).split('\n').length : 0)

export function diffStatOfInput(name: string, input?: unknown): DiffStat | undefined {
  const fields = objectOrEmpty(input)
  const file = textOnly(fields.file_path)
  if (name === 'Write') return { add: countLines(fields.content), del: 0, file }
  const edits = name === 'Edit' ? [fields] : name === 'MultiEdit' && fields.edits
  if (!Array.isArray(edits)) return undefined
  const linesOf = (field: string) => edits.reduce((sum, edit) => sum + countLines(objectOrEmpty(edit)[field]), 0)
  return { add: linesOf('new_string'), del: linesOf('old_string'), file }
}

function blockText(block: Record<string, unknown>): string {
  if (block.type === 'image') return '[картинка]'
  if (block.type === 'tool_reference') return `[инструмент ${text(block.tool_name)}]`
  return block.type === 'text' ? textOrEmpty(block.text) : ''
}

export const toolResultText = (content: unknown): string =>
  Array.isArray(content) ? content.map(objectOrEmpty).map(blockText).filter(Boolean).join('\n') : textOrEmpty(content)

const PERMISSION_TITLES: [title: string, tools: string[]][] = [
  ['Записать файл', ['Write']],
  ['Изменить файл', ['Edit', 'MultiEdit', 'NotebookEdit']],
  ['Выполнить команду', ['Bash', 'PowerShell']],
  ['Выйти в сеть', ['WebFetch', 'WebSearch']],
]

export function permissionTitle(kind: PermissionKind, toolName: string, input?: unknown): string {
  if (kind === 'question') return 'Агент спрашивает'
  if (kind === 'plan') return 'План готов'
  const fixed = PERMISSION_TITLES.find(([, tools]) => tools.includes(toolName))
  if (fixed) return fixed[0]
  const { verb, arg } = describeTool(toolName, input)
  return arg ? `${verb}: разрешить?` : `Разрешить ${toolName}?`
}

/** A question's id is its text, because that is the key under which Claude Code expects the answer. */
export function questionsOf(input: unknown): ChatQuestion[] | undefined {
  const { questions } = objectOrEmpty(input)
  if (!Array.isArray(questions)) return undefined
  return questions.map(objectOrEmpty).map(({ question, header, options, multiSelect }, index) => ({
    id: textOnly(question) ?? `q${index}`,
    question: text(question),
    header: textOnly(header),
    options: (Array.isArray(options) ? options : [])
      .map(objectOrEmpty)
      .map(({ label, description }) => ({ label: text(label), description: textOnly(description) })),
    multiSelect: multiSelect === true,
  }))
}

/**
 * An answer as agents hear it. Where only one option can be chosen, the user's own words may add to his choice or take its
 * place.
 */
export function heardAnswer({ multiSelect }: ChatQuestion, answer: string | readonly string[] = []): string[] {
  const given = [answer].flat()
  const [chosen, own] = given
  if (multiSelect || !own) return given
  return [`${own} (отмечен вариант «${chosen}», при расхождении верно написанное)`]
}

/** Of a `result` message of Claude Code, as it stands there: its cost is the running total of the process. */
export function usageOf(result: Record<string, unknown>): ChatUsage {
  const usage = objectOrEmpty(result.usage)
  const count = (value: unknown) => Number(value) || 0
  const cost = result.total_cost_usd
  return {
    inputTokens: count(usage.input_tokens),
    outputTokens: count(usage.output_tokens),
    cacheReadTokens: count(usage.cache_read_input_tokens),
    cacheCreateTokens: count(usage.cache_creation_input_tokens),
    costUsd: count(cost),
    costSource: Number.isFinite(cost) && count(cost) >= 0 ? 'estimate' : 'unavailable',
    durationMs: count(result.duration_ms),
    turns: count(result.num_turns),
  }
}

export function capHeadTail(value: string, cap = TOOL_RESULT_CAP): string {
  if (value.length <= cap) return value
  const half = Math.floor(cap / 2)
  return `${value.slice(0, half)}\n… (вырезано ${value.length - cap} симв.) …\n${value.slice(value.length - half)}`
}
