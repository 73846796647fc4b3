import type { TaskRecord } from '#shared/team/tasks'
import type { runQualityCommand } from './commands/command.ts'
import type { TaskRecordsDeps } from './records.ts'

export interface TaskServiceDeps extends TaskRecordsDeps {
  /** Copies of other tasks, which must not be cleaned up either. */
  additionalProtectedWorktrees?(): string[]
  /** Answers the id of a new chat in the task's copy. */
  createChat(task: TaskRecord): Promise<string>
  /** Starts a turn. */
  send(chatId: string, text: string): Promise<{ ok: boolean; turnId?: string; error?: string }>
  stop(chatId: string): Promise<unknown>
  /** in place of `runQualityCommand`, for a process that takes approved variables from elsewhere */
  runCheck?: typeof runQualityCommand
}
