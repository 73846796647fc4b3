import type { Clock } from '#main/base/timing'
import type { EventSource } from '#shared/base'
import type { NoticeReason } from '#shared/programs/notices'
import { isExecutorChat } from '#shared/team/executor'
import { isBusy, type TaskRecord, type TaskStatus } from '#shared/team/tasks'
import type { CallUser } from './calls.ts'

/** A task passes through some of these on its way, as when a failed check goes back to the agent. */
const SETTLES_MS = 1200

/** Where a task stands still. One that the user himself has stopped is paused without an error. */
const ENDS: Partial<Record<TaskStatus, NoticeReason>> = {
  ready: 'done',
  done: 'done',
  paused: 'error',
  failed: 'error',
}

export interface TaskCallsDeps {
  clock: Clock
  /** The tasks of this process and those of the executor. */
  sources: readonly EventSource<{ taskChanged: [task: TaskRecord] }>[]
  callUser: CallUser
}

/** Calls the user when a task is through or can't go on: the turns of its agent are only steps on the way there. */
export function callForTasks({ clock, sources, callUser }: TaskCallsDeps) {
  const atWork = new Map<string, TaskRecord>()
  const settling = new Map<string, { cancel(): void }>()

  function ended({ id, title, status, error, chatId = '', ownerTeamId, result, events }: TaskRecord) {
    atWork.delete(id)
    const reason = ENDS[status]
    const isStep = ownerTeamId !== undefined && ownerTeamId !== id
    if (!reason || (reason === 'error' ? !error : isStep)) return
    const text = (reason === 'error' ? error : result) || (events.at(-1)?.message ?? '')
    callUser({ reason, text, from: { target: { kind: 'chat', id: chatId }, title, label: 'Задача' } })
  }

  function changed(task: TaskRecord) {
    const { id, status } = task
    settling.get(id)?.cancel()
    settling.delete(id)
    if (isBusy(status)) atWork.set(id, task)
    else if (atWork.has(id) && ENDS[status]) {
      settling.set(
        id,
        clock.after(SETTLES_MS, () => {
          settling.delete(id)
          ended(task)
        }),
      )
    }
  }
  for (const source of sources) source.on('taskChanged', changed)

  return {
    /** The chat's turn is a step of a task, whose end will be told. */
    isStep: (chatId: string): boolean =>
      isExecutorChat(chatId) || [...atWork.values()].some((task) => task.chatId === chatId),
  }
}
