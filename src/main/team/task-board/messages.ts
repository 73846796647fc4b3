import type { ChatSendResult } from '#shared/programs/chats'
import type { TaskRecord, TaskStatus, TeamRecord } from '#shared/team/tasks'
import { refusalOf, taskIsReadOnly } from '#shared/team/tasks'

/** The task goes on by itself. */
const NOT_NOW: Partial<Record<TaskStatus, string>> = {
  preparing: 'Рабочая копия задачи ещё готовится. Напишите, когда на карточке появится «Запустить».',
  running: 'Агент ещё отвечает: дождитесь конца хода или остановите его.',
  checking: 'Идёт проверка результата. Напишите после неё или остановите её на доске задач.',
  merging: 'Результат задачи сейчас сливается в проект.',
}
const CLOSED: Partial<Record<TaskStatus, string>> = {
  done: 'Результат задачи уже принят. Для продолжения поставьте новую задачу.',
  failed: 'Задача не создана. Поставьте её заново.',
  archiving: 'Задача уходит в архив.',
  archived: 'Задача в архиве. Сначала восстановите её на доске задач.',
}

interface Known {
  tasks: readonly TaskRecord[]
  teams: readonly TeamRecord[]
}

/** `closed`: that stays so until the user does something about the task. */
type Receiver = { task: TaskRecord } | { refusal: string; closed: boolean }

/** The task whose next turn a message in the chat would be, or why there is none. Nothing for other chats. */
export function receiverOf(chatId: string, { tasks, teams }: Known): Receiver | undefined {
  const task = tasks.find((each) => each.chatId === chatId || each.previousChats?.includes(chatId))
  if (!task) return undefined
  const { id, status, mode, mergedCommit } = task
  if (task.chatId !== chatId) {
    return { refusal: 'Это беседа прежнего режима. Новая — на карточке задачи.', closed: true }
  }
  const step = teams.flatMap((team) => team.steps).find(({ taskId }) => taskId === id)
  if (step && !step.launched) return { refusal: 'Команда ещё не дошла до этой роли.', closed: false }
  // An analysis ends with its answer, which may be a question.
  const isAnswered = status === 'done' && taskIsReadOnly(mode) && !mergedCommit
  const closed = isAnswered ? undefined : CLOSED[status]
  const refusal = closed ?? NOT_NOW[status]
  return refusal ? { refusal, closed: closed !== undefined } : { task }
}

const WAITS = 'Сообщение принято: агент получит его, как только для него освободится место.'

/** What became of the turn, as a chat tells it. */
export function sendResultOf(task: TaskRecord): ChatSendResult {
  const { status, turnId = '' } = task
  const error = refusalOf(task)
  if (error) return { ok: false, error }
  return { ok: true, turnId, ...(status === 'queued' && { note: WAITS }) }
}
