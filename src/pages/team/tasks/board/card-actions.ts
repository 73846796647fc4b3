import { knows } from '#pages/kit/system'
import { gotoThread } from '#pages/model/chats'
import { type TaskRecord, type TaskStatus, taskIsReadOnly } from '#shared/team/tasks'
import { type CardPanel, useBoard } from './board-store.ts'

interface CardAction {
  label(task: TaskRecord): string
  /** `resumable`: a role of a team waits until its team has launched it. */
  shown(task: TaskRecord, resumable: boolean): boolean
  /** A panel that it opens or closes, a request, or what needs neither and works at any time. */
  panel?: CardPanel
  request?(id: string): Promise<unknown> | undefined
  open?(task: TaskRecord): void
}

const has = (task: TaskRecord, ...statuses: TaskStatus[]) => statuses.includes(task.status)
export const previewRuns = ({ preview }: TaskRecord): boolean => preview?.state === 'running'

const continues = (task: TaskRecord, resumable: boolean) =>
  has(task, 'queued', 'paused', 'ready') && Boolean(task.chatId) && resumable

const hasSetup = ({ workspace, workspaceProfile }: TaskRecord) =>
  Boolean(workspace && workspaceProfile?.config.setup.length)

/** A restart cut off its creation, which its start brings to an end. */
const isUnfinished = (task: TaskRecord) => has(task, 'paused') && !task.chatId && !task.ownerTeamId && !hasSetup(task)

/** In the order in which a card shows them. */
const CARD_ACTIONS: readonly CardAction[] = [
  {
    label: () => 'Сменить режим…',
    shown: (task) =>
      knows('taskChangeMode') &&
      task.chatId !== undefined &&
      !task.ownerTeamId &&
      !task.mergedCommit &&
      has(task, 'queued', 'paused', 'ready', 'done') &&
      !previewRuns(task),
    panel: 'mode',
  },
  {
    label: () => 'Продолжить setup…',
    shown: (task) => !task.chatId && hasSetup(task) && has(task, 'paused', 'failed'),
    panel: 'setup',
  },
  {
    label: () => 'Чат и изменения',
    shown: ({ chatId }) => Boolean(chatId),
    open: ({ chatId }) => chatId && gotoThread(chatId),
  },
  {
    label: ({ status }) => (status === 'queued' ? 'Запустить' : 'Продолжить'),
    shown: (task, resumable) => continues(task, resumable) || isUnfinished(task),
    request: (id) => yelto.taskStart(id),
  },
  {
    label: () => 'Проверить',
    shown: (task, resumable) => continues(task, resumable) && !taskIsReadOnly(task.mode),
    request: (id) => yelto.taskCheck(id),
  },
  { label: () => 'Принять', shown: (task) => has(task, 'ready'), request: (id) => yelto.taskMerge(id) },
  {
    label: () => 'Стоп',
    shown: (task) => has(task, 'preparing', 'running', 'checking', 'archiving'),
    request: (id) => yelto.taskStop(id),
  },
  { label: () => 'Остановить run', shown: previewRuns, request: (id) => yelto.taskStopPreview(id) },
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
    shown: (task) => has(task, 'done', 'paused', 'failed', 'queued', 'ready') && !previewRuns(task),
    panel: 'archive',
  },
]

export const actionsOf = (task: TaskRecord, resumable: boolean): CardAction[] =>
  CARD_ACTIONS.filter(({ shown }) => shown(task, resumable))

export function act({ panel, request, open }: CardAction, task: TaskRecord): void {
  const { togglePanel, run } = useBoard.getState()
  if (panel) togglePanel(panel, task.id)
  else if (request) void run(task.id, async () => request(task.id))
  else open?.(task)
}
