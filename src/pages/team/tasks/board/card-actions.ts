import { knows } from '#pages/kit/system'
import { gotoThread } from '#pages/model/chats'
import type { ChatMeta } from '#shared/programs/chats'
import { type TaskRecord, type TaskStatus, taskIsReadOnly } from '#shared/team/tasks'
import { type CardPanel, useBoard } from './board-store.ts'

interface CardAction {
  label(task: TaskRecord): string
  /** `resumable`: a role of a team waits until its team has launched it. */
  shown(task: TaskRecord, resumable: boolean): boolean
  /** What the task needs now to go on. `asks`: its agent waits for an answer. */
  isNext?(task: TaskRecord, asks: boolean): boolean
  /** A panel that it opens or closes, a request, or what needs neither and works at any time. */
  panel?: CardPanel
  request?(id: string): Promise<unknown> | undefined
  /** The request stops something, so it never waits for another one. */
  stops?: boolean
  open?(task: TaskRecord): void
}

const has = (task: TaskRecord, ...statuses: TaskStatus[]) => statuses.includes(task.status)
export const previewRuns = ({ preview }: TaskRecord): boolean => preview?.state === 'running'

/** Nothing goes on that would have to be stopped first. */
const rests = (task: TaskRecord) =>
  has(task, 'done', 'paused', 'failed', 'queued', 'ready', 'archived') && !previewRuns(task) && !task.waits

const isStartable = (task: TaskRecord, resumable: boolean) =>
  has(task, 'queued', 'paused', 'ready') && Boolean(task.chatId) && resumable

const continues = (task: TaskRecord, resumable: boolean) => isStartable(task, resumable) && !task.waits

/**
 * It goes on by itself, but hours later, as after a usage limit. Nobody tells us when the user has bought more, or has signed in
 * to another account.
 */
const waitsLong = (task: TaskRecord) => has(task, 'queued') && task.waits === true && task.error !== undefined

const hasSetup = ({ workspace, workspaceProfile }: TaskRecord) =>
  Boolean(workspace && workspaceProfile?.config.setup.length)

/** A restart cut off its creation, which its start brings to an end. */
const isUnfinished = (task: TaskRecord) => has(task, 'paused') && !task.chatId && !task.ownerTeamId && !hasSetup(task)

const failedCheck = ({ candidateSetup = [], checks = [] }: TaskRecord) =>
  [...candidateSetup, ...checks].find(({ ok }) => !ok)

/** The agent of the task waits for an answer. */
export const asksIn = ({ status, chatId }: TaskRecord, chats: readonly ChatMeta[]): boolean =>
  status === 'running' && chats.some((chat) => chat.id === chatId && chat.status === 'needs_you')

/** Something has been written for the agent that has not reached it. */
const isUnheard = ({ order }: TaskRecord) => order !== undefined && !order.heard

/**
 * The agent has done its part, as each turn takes the checks away: the check was cut off, or it or the merge was refused for
 * a reason that only the user can remove.
 */
const needsCheck = (task: TaskRecord) =>
  has(task, 'paused') && task.checks !== undefined && !failedCheck(task) && !isUnheard(task)

/** Its agent has asked something, or may have: it has changed nothing, or committed nothing although it was told to. */
export const mayAsk = (task: TaskRecord): boolean =>
  task.asks === true ||
  (has(task, 'ready') ? task.candidate?.isEmpty === true : needsCheck(task) && task.order?.unsavedAt !== undefined)

/** An analysis ends with its answer, which may be a question. */
const isAnswered = (task: TaskRecord) => has(task, 'done') && taskIsReadOnly(task.mode) && Boolean(task.chatId)

/** How a task goes on that stands still, where its last event only tells why. */
export function adviceFor(task: TaskRecord): string | undefined {
  if (needsCheck(task)) {
    return task.cutOff
      ? 'Агент уже закончил, осталась проверка. Нажмите «Проверить».'
      : 'Когда причина устранена, нажмите «Проверить».'
  }
  if (isUnheard(task) && (has(task, 'ready') || isAnswered(task))) {
    const how = has(task, 'ready')
      ? ' Нажмите «Продолжить» или примите результат без него.'
      : ' Он получит его со следующим.'
    return `Агент ещё не получил последнего сообщения.${how}`
  }
  const { order, checks } = task
  if (!has(task, 'paused') || !checks || !order) return undefined
  const failed = failedCheck(task)
  if (task.cutOff && !failed) return 'Агент ещё не получил последнего сообщения. Нажмите «Продолжить».'
  const goesOn = '«Продолжить» вернёт задачу агенту: он узнает причину и исправит её.'
  if (!failed) return goesOn
  const fixed = task.ownerTeamId
    ? ' Проверки команды агентов уже не изменить: если ошибка в них самих, разрешите агенту поправить скрипты проекта («Написать агенту…»).'
    : ' Если она не проходила и до задачи, поставьте другие проверки: «Сменить режим…».'
  return `Не прошла команда «${failed.command}». ${goesOn}${fixed}`
}

/** In the order in which a card shows the others. */
const CARD_ACTIONS: readonly CardAction[] = [
  {
    label: () => 'Сменить режим…',
    shown: (task) =>
      knows('taskChangeMode') &&
      task.chatId !== undefined &&
      !task.ownerTeamId &&
      !task.mergedCommit &&
      has(task, 'queued', 'paused', 'ready', 'done') &&
      rests(task),
    panel: 'mode',
  },
  {
    label: () => 'Продолжить setup…',
    shown: (task) => !task.chatId && hasSetup(task) && has(task, 'paused', 'failed'),
    isNext: () => true,
    panel: 'setup',
  },
  {
    label: () => 'Чат и изменения',
    shown: ({ chatId }) => Boolean(chatId),
    isNext: (_task, asks) => asks,
    open: ({ chatId }) => chatId && gotoThread(chatId),
  },
  {
    label: () => 'Написать агенту…',
    shown: (task, resumable) => (continues(task, resumable) && !has(task, 'queued')) || isAnswered(task),
    isNext: mayAsk,
    panel: 'message',
  },
  {
    label: ({ status }) => (status === 'queued' ? 'Запустить' : 'Продолжить'),
    shown: (task, resumable) =>
      continues(task, resumable) || isUnfinished(task) || (isStartable(task, resumable) && waitsLong(task)),
    isNext: (task) => (has(task, 'queued') && !task.waits) || (has(task, 'paused') && !needsCheck(task)),
    request: (id) => yelto.taskStart(id),
  },
  {
    label: () => 'Проверить',
    shown: (task, resumable) => continues(task, resumable) && !taskIsReadOnly(task.mode),
    isNext: needsCheck,
    request: (id) => yelto.taskCheck(id),
  },
  {
    label: () => 'Принять',
    shown: (task) => has(task, 'ready'),
    isNext: () => true,
    request: (id) => yelto.taskMerge(id),
  },
  {
    label: () => 'Стоп',
    shown: (task) => has(task, 'preparing', 'running', 'checking', 'archiving') || task.waits === true,
    request: (id) => yelto.taskStop(id),
    stops: true,
  },
  {
    label: () => 'Остановить run',
    shown: previewRuns,
    request: (id) => yelto.taskStopPreview(id),
    stops: true,
  },
  {
    label: () => 'Запустить проект',
    shown: (task) =>
      !previewRuns(task) &&
      Boolean(task.workspaceProfile?.config.run) &&
      !has(task, 'preparing', 'failed', 'archiving', 'archived'),
    request: (id) => yelto.taskRun(id),
  },
  { label: () => 'Восстановить', shown: (task) => has(task, 'archived'), request: (id) => yelto.taskRestore(id) },
  {
    label: () => 'В архив…',
    shown: (task) => rests(task) && !has(task, 'archived'),
    panel: 'archive',
  },
  {
    label: () => 'Удалить…',
    // A team goes as a whole, from its own card.
    shown: (task) => rests(task) && !task.ownerTeamId,
    panel: 'remove',
  },
]

/** `next` is the one that the task needs now, if any. */
export function actionsOf(task: TaskRecord, resumable: boolean, asks: boolean) {
  const shown = CARD_ACTIONS.filter((action) => action.shown(task, resumable))
  const next = shown.find(({ isNext }) => isNext?.(task, asks))
  return { next, others: shown.filter((action) => action !== next) }
}

export function act({ panel, request, stops, open }: CardAction, task: TaskRecord): void {
  const { togglePanel, run, runAtOnce } = useBoard.getState()
  if (panel) togglePanel(panel, task.id)
  else if (request && stops) void runAtOnce(async () => request(task.id))
  else if (request) void run(task.id, async () => request(task.id))
  else open?.(task)
}
