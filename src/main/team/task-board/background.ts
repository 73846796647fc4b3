import type { ChatEngineId } from '#shared/programs/chats'
import type { RecoveryIssue, TaskCreateInput, TaskRecord, TeamRecord } from '#shared/team/tasks'

export interface BackgroundLists {
  /** in brief */
  tasks: TaskRecord[]
  teams: TeamRecord[]
  recovery: RecoveryIssue[]
}

/** What the task board asks of the executor, which runs tasks in the background. */
export interface BackgroundTasks {
  on(event: 'taskChanged', listener: (task: TaskRecord) => void): unknown
  on(event: 'taskGone', listener: (id: string) => void): unknown
  on(event: 'teamsChanged', listener: () => void): unknown
  /** as last heard */
  known(): readonly TaskRecord[]
  /** as last heard */
  teams(): TeamRecord[]
  /** The executor has run before. Only then is it asked for its lists, so that no start of ours starts it in vain. */
  executorKnown(): boolean
  /** Starts the executor when needed. */
  list(): Promise<BackgroundLists>
  grantTaskRuntime(task: Partial<TaskCreateInput>, engines: ChatEngineId[]): Promise<void>
  /** For what doesn't exist yet. */
  command(kind: string, id: string, input: { value: unknown }): Promise<unknown>
  /** For a task or team that the executor has. */
  runtimeTaskCommand(kind: string, id: string, value?: unknown, args?: unknown[]): Promise<unknown>
  read(method: string, params: Record<string, unknown>): Promise<unknown>
}
