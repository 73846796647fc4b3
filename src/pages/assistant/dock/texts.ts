import { panesCounted } from '#pages/kit/format'
import type { IconName } from '#pages/kit/icons'
import type { AgentErrorCode, AgentPlan, PaneSpec, PlanAction, PlanAgent } from '#shared/assistant'
import { cut, cutMiddle, twoDigits } from '#shared/base'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { isCommand, type YeltChatMessage } from './chats.ts'

const PROMPT_LENGTH = 220
/** So much of a chat goes along with a command. One order may take so many questions in a row. */
const TALK = { messages: 12, length: 800, order: 6000, plan: 6000, questions: 3 }
/** An address may hold a question mark too. */
const QUESTION = /\?(?!\w)/
const DAY_MS = 24 * 60 * 60 * 1000

/** `mayAsk`: the user lets the agent ask a model. */
export function yeltErrorText(code: AgentErrorCode, text: string, mayAsk: boolean): string {
  if (code === 'rate-limit') return 'Слишком много команд подряд — подождите минуту и повторите.'
  if (code === 'no-cli') return text || 'CLI выбранного движка не найден — смените движок в настройках.'
  if (code === 'unparsed' && (!text || text === 'не понял команду')) {
    return mayAsk
      ? 'Не понял. Попробуйте прямее: «новый воркспейс, claude и codex, сравни их на одной задаче».'
      : 'Не понял. Движок YeltoAgent выключен в настройках, а без него понятны только простые команды: «новый терминал», «покажи терминал 2», «статус».'
  }
  return text || 'Команда не выполнена.'
}

/** The user has ended his command himself. */
export const STOPPED = 'остановлено'

const WITHIN =
  'Просьба остановиться и другая задача отменяют всё, о чём просили раньше. Что уже дошло до панелей, не отправляй ' +
  'снова: посмотри там, что с этим стало.'

/** For a command that has ended the agent's work on the one before. */
export const INTERRUPTED =
  'Новое сообщение прервало эту работу, и она не закончена. Если в нём только вопрос, дополнение или ответ тебе, ' +
  `отзовись через say и веди её дальше до конца. ${WITHIN}`

const ASKED =
  'Ты закончил вопросом. Если человек ответил на него, работа продолжается: доведи до конца всё, о чём он просил, а не ' +
  `только то, о чём ты спрашивал. ${WITHIN}`

function talkLine(message: YeltChatMessage, isLatestPlan: boolean, isOpen: boolean): string | undefined {
  switch (message.kind) {
    case 'user':
      return `Человек: ${isOpen ? cutMiddle(message.text, TALK.order) : cut(message.text, TALK.length)}`
    case 'agent':
      return `Ты: ${cut(message.text, TALK.length)}`
    case 'plan': {
      const { summary, actions } = message.plan
      // Remarks are about its steps.
      const steps = isLatestPlan ? `\n${cut(JSON.stringify(actions), TALK.plan)}` : ''
      return `Ты предложил план: ${summary}${steps}`
    }
    case 'error':
      return `Не вышло: ${cut(message.text, TALK.length)}`
    case 'note':
      return `(${message.text})`
    case 'step':
      return isOpen && message.prompt ? `Ты отправил в панель ${message.paneId}: ${message.prompt}` : undefined
    default:
      return undefined
  }
}

const isEnd = (message: YeltChatMessage): boolean =>
  (message.kind === 'agent' && message.final === true) || (message.kind === 'note' && message.text === STOPPED)

/** The agent's program can't wait for an answer: his run ends with the question, and his work does not. */
function hasAsked(messages: readonly YeltChatMessage[], end: number): boolean {
  const given = messages.slice(0, end).findLastIndex(isCommand)
  const run = messages.slice(given + 1, end + 1)
  const isAgents = messages[end]?.kind === 'agent' && run.every(({ kind }) => kind !== 'plan')
  return isAgents && run.some((message) => message.kind === 'agent' && QUESTION.test(message.text))
}

/**
 * What was said last, for the agent: he remembers nothing of a chat himself. What he says on the way doesn't push out
 * what he was asked, and has given out, since a command has come to its end.
 */
export function talkOf(messages: readonly YeltChatMessage[]): string {
  const plan = messages.findLast(({ kind }) => kind === 'plan')
  const ends = [-1, ...messages.flatMap((message, place) => (isEnd(message) ? place : []))].slice(-1 - TALK.questions)
  const end = ends.findLast((place) => !hasAsked(messages, place)) ?? ends[0]!
  const lines = messages.flatMap((message, place) => {
    const isOpen = place > end && message.kind !== 'agent'
    const line = talkLine(message, message === plan, isOpen)
    return line ? { line, isOpen } : []
  })
  const last = new Set(lines.filter(({ isOpen }) => !isOpen).slice(-TALK.messages))
  const told = lines.flatMap((said) => (said.isOpen || last.has(said) ? said.line : []))
  // Once he has been answered, it is another matter why he works no more.
  const isAsking = end !== ends.at(-1) && messages.findLastIndex(isCommand) < ends.at(-1)!
  return [...told, ...(isAsking ? [ASKED] : [])].join('\n')
}

/** What the run's last message says. An agent words it by itself, and an answer is no work that was done. */
export function resultText(text: string, { mode, actions }: AgentPlan): string {
  const result = text || 'Готово'
  const isReport = actions.length > 0 && actions.every(({ kind }) => kind === 'report')
  if (mode === 'agent' || isReport || /^готово/i.test(result)) return result
  return `Готово: ${result.charAt(0).toLowerCase()}${result.slice(1)}`
}

const PANE_NAMES: Readonly<Record<PlanAgent, string>> = {
  claude: HARNESS_CAPS.claude.short,
  codex: HARNESS_CAPS.codex.short,
  shell: 'терминал',
  files: 'файлы проекта',
  custom: 'панель агента',
}

/** What the agent says when a spoken command has become a plan; nothing when the work speaks for itself. */
export function planAcknowledgement({ needsConfirm, mode, source, summary, actions }: AgentPlan): string {
  if (needsConfirm) return `Подтвердите действие в беседе: «${summary}».`
  if (mode === 'agent') return ''
  if (source === 'brain') return summary.trim()
  const created = actions.find((action) => action.kind === 'createWorkspace')
  if (created) {
    return `Создам воркспейс «${created.name}»${created.panes.length > 0 ? ' и открою в нём нужные панели' : ''}.`
  }
  const panes = actions.filter((action) => action.kind === 'createPane')
  const tasks = actions.some(({ kind }) => kind === 'sendPrompt')
  const [first] = panes
  if (!first) return tasks ? 'Передам задачу в выбранную панель агента.' : ''
  if (panes.length > 1) return `Открою нужные панели${tasks ? ' и передам им задачи' : ''}.`
  return `Открою ${PANE_NAMES[first.agent]} в этом проекте${tasks ? ' и передам задачу' : ''}.`
}

const programOf = ({ agent, model }: PaneSpec) => (model ? `${agent} · ${model}` : agent)

/** One line of the card that shows a plan. */
export function describeAction(action: PlanAction): string {
  switch (action.kind) {
    case 'createWorkspace': {
      const { name, panes } = action
      const programs = panes.map(programOf).join(', ')
      return `Открыть воркспейс «${name}» — ${panesCounted(panes.length)}: ${programs}`
    }
    case 'createPane': {
      const { title, background } = action
      return `Создать терминал (${programOf(action)})${background ? ' в фоне' : ''}${title ? ` — «${title}»` : ''}`
    }
    case 'sendPrompt': {
      const { text } = action
      return `Отправить задачу: «${text.length > PROMPT_LENGTH ? `${text.slice(0, PROMPT_LENGTH)}…` : text}»`
    }
    case 'setActiveWorkspace':
      return 'Переключить активный воркспейс'
    case 'renamePane':
      return `Переименовать терминал в «${action.title}»`
    case 'closePane':
      return 'Закрыть терминал (процесс будет остановлен)'
    case 'report':
      return action.text
    default:
      return 'Действие'
  }
}

const STEP_ICONS: Readonly<Record<string, IconName>> = {
  app_snapshot: 'search',
  workspace_create: 'plus',
  pane_create: 'plus',
  workspace_rename: 'gear',
  pane_rename: 'gear',
  pane_opts: 'gear',
  workspace_close: 'trash',
  pane_close: 'trash',
  workspace_archive: 'archive',
  workspace_layout: 'layout',
  screen_open: 'grid',
  pane_focus: 'pick',
  pane_maximize: 'maximize',
  pane_send: 'prompt',
  pane_keys: 'keyboard',
  pane_output: 'book',
  pane_wait: 'sessions',
  pane_switch_agent: 'swap',
  pane_respawn: 'refresh',
  canvas_add: 'canvas',
  worktree_panes: 'branch',
}

/** Steps of plans have no tool. */
export const toolIcon = (tool?: string): IconName =>
  tool ? (Object.hasOwn(STEP_ICONS, tool) && STEP_ICONS[tool]) || 'sparkle' : 'check'

export function fmtTime(at: number): string {
  const time = new Date(at)
  return `${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`
}

export function fmtWhen(at: number, now: number): string {
  const [day, today, yesterday] = [at, now, now - DAY_MS].map((time) => new Date(time).toDateString())
  if (day === today) return `сегодня ${fmtTime(at)}`
  if (day === yesterday) return `вчера ${fmtTime(at)}`
  const date = new Date(at)
  return `${twoDigits(date.getDate())}.${twoDigits(date.getMonth() + 1)} ${fmtTime(at)}`
}

export function fmtElapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  return minutes >= 60
    ? `${Math.floor(minutes / 60)} ч ${twoDigits(minutes % 60)}`
    : `${minutes}:${twoDigits(seconds % 60)}`
}
