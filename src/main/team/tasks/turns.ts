import { headOf, runGit } from '#main/base/git'
import { messageOf } from '#shared/base'
import { addUsage, type ChatEvent, type ChatUsage, EMPTY_USAGE } from '#shared/programs/chats'
import { TASK_MODES, type TaskRecord, type TaskWorkspace, taskIsReadOnly } from '#shared/team/tasks'
import type { TaskServiceDeps } from './deps.ts'
import type { TaskPatch, TaskRecords } from './records.ts'

const MOST_RESULT = 200_000

const READ_ONLY_POLICY =
  'Read-only analysis: do not write files, run commands, create commits, or delegate to other tools. Return your result in the conversation.'

function promptFor({ id, mode, instruction, quality }: TaskRecord, { worktree, branch }: TaskWorkspace, body?: string) {
  const policy = taskIsReadOnly(mode)
    ? READ_ONLY_POLICY
    : `Commit the completed task changes on this branch. Never commit credentials or .env files. Checks run on a separate merge candidate: ${quality.commands.join('; ')}.`
  const frame = `YeltoCode task ${id}. Work only in ${worktree}, branch ${branch}. Do not change the original project, merge, push or deploy. ${policy}`
  return [TASK_MODES[mode].instruction, body ?? instruction, frame].join('\n\n')
}

const withCostSource = (usage: Partial<ChatUsage>): Partial<ChatUsage> => ({
  ...usage,
  costSource: usage.costSource ?? ((usage.costUsd ?? 0) > 0 ? 'estimate' : 'unavailable'),
})

/** An analysis counts only when it has left its copy as it was, and when that can be found out. */
async function faultOfAnalysis({ workspace }: TaskRecord): Promise<string | undefined> {
  if (!workspace) return 'Рабочая копия не создана'
  const { worktree, checkpoint } = workspace
  try {
    const changed =
      (await runGit(worktree, ['status', '--porcelain'])).trim() || (await headOf(worktree)) !== checkpoint
    return changed ? 'Копия изменилась во время read-only задачи. Результат не принят.' : undefined
  } catch (error) {
    return messageOf(error)
  }
}

/** The agent's turns in the task's chat. */
export class TaskTurns {
  constructor(
    private readonly records: TaskRecords,
    private readonly deps: Pick<TaskServiceDeps, 'send'>,
  ) {}

  /** `body` stands in for the task's instruction. A validation that wants its fault repaired passes its signal. */
  start(id: string, body?: string, retry?: AbortSignal): Promise<TaskRecord> {
    return this.records.serial(async () => {
      if (retry?.aborted) throw new Error('Автоисправление остановлено')
      const record = this.records.get(id)
      const { status, workspace, chatId } = record
      const isStartable = ['queued', 'paused', 'ready'].includes(status)
      if (!isStartable || !workspace || !chatId) {
        const why = isStartable ? ': её подготовка была прервана. Продолжите подготовку или создайте новую задачу.' : ''
        throw new Error(`Задача не готова к запуску${why}`)
      }
      // The turn changes what a validation would judge, so none may go on beside it.
      if (!retry) this.records.checks.get(id)?.abort()
      this.records.checks.delete(id)
      const message = body === undefined ? 'Агент начал работу' : 'Агент получил продолжение задачи'
      const cleared = { turnId: undefined, error: undefined, candidate: undefined, checks: undefined }
      const running = await this.records.save(record, 'running', message, { runId: crypto.randomUUID(), ...cleared })
      const sent = await this.deps
        .send(chatId, promptFor(running, workspace, body))
        .catch((error: unknown) => ({ ok: false, turnId: undefined, error: messageOf(error) }))
      if (sent.ok && sent.turnId) {
        return this.records.save(running, 'running', 'Ход принят движком', { turnId: sent.turnId })
      }
      const error = sent.error || 'Ход не принят'
      return this.records.save(running, 'paused', error, { error, runId: undefined })
    })
  }

  /** Calls `validate` within the queue, so that no stop comes between the turn and the check of its result. */
  ended(event: ChatEvent<'turn.end'>, validate: (record: TaskRecord) => Promise<unknown>): Promise<void> {
    return this.records.serial(async () => {
      const record = this.records
        .list()
        .find(
          ({ status, chatId, turnId }) => status === 'running' && chatId === event.chatId && turnId === event.turnId,
        )
      if (!record) return
      const { usage = { ...EMPTY_USAGE, costSource: 'unavailable' } } = record
      const outcome: TaskPatch = {
        usage: addUsage(usage, event.usage && withCostSource(event.usage)),
        result: event.text?.slice(0, MOST_RESULT) || undefined,
      }
      const pause = (error: string) => this.records.save(record, 'paused', error, { ...outcome, error })
      if (event.status !== 'ok') {
        await pause(event.error || 'Ход остановлен или не завершён')
        return
      }
      if (!taskIsReadOnly(record.mode)) {
        const message = 'Агент завершил ход; результат ещё не принят'
        await validate(await this.records.save(record, 'queued', message, outcome))
        return
      }
      const fault = await faultOfAnalysis(record)
      if (fault) await pause(fault)
      else await this.records.save(record, 'done', 'Анализ завершён. Файлы не изменены; слияние не требуется.', outcome)
    })
  }
}
