import type { TaskPackages } from '#main/project/copies'
import type { ChatEvent } from '#shared/programs/chats'
import type { ProgramFailure } from '#shared/programs/harness'
import type { TaskRecord } from '#shared/team/tasks'
import type { runQualityCommand } from './commands/command.ts'
import type { TaskRecordsDeps } from './records.ts'

export interface TaskServiceDeps extends TaskRecordsDeps {
  /** Those of the other process, which have copies of the same projects. */
  otherTasks?(): readonly TaskRecord[]
  /** Answers the id of a new chat in the task's copy. */
  createChat(task: TaskRecord): Promise<string>
  /** Starts a turn. */
  send(
    chatId: string,
    text: string,
    messageId?: string,
  ): Promise<{ ok: boolean; turnId?: string; error?: string; failure?: ProgramFailure }>
  /** See `Network.choicesForTasks`. */
  choicesMade(): number | undefined
  stop(chatId: string): Promise<unknown>
  /** The user may have deleted it. */
  hasChat(chatId: string): boolean | Promise<boolean>
  removeChat(chatId: string): Promise<unknown>
  /** Only so many agents work at once. */
  hasPlace(chatId: string): boolean | Promise<boolean>
  /** The chat's next turn gets a program of its own: the present one has looked for servers and skills at its start. */
  outdateProgram?(chatId: string): void | Promise<void>
  /** What was said in the chat. */
  readChat(chatId: string): Promise<readonly ChatEvent[]>
  /** without them only the project's set-up commands install any */
  packages?: TaskPackages
  /** in place of `runQualityCommand`, for a process that takes approved variables from elsewhere */
  runCheck?: typeof runQualityCommand
}
