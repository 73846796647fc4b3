import type { ChatEngineId, ChatMeta } from '#shared/programs/chats'
import type { ProgramFailure } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import type { RecoveryIssue, TaskRecord, TeamRecord } from '#shared/team/tasks'

/** How an agent program of a task is started: what network, extensions and model settings say about it. */
export interface GrantPlan {
  env: Record<string, string>
  settingsEnv?: Record<string, string>
  apiKeyHelper?: string
  mcpServers?: Record<string, { url?: string } & Record<string, unknown>>
  providerConfig?: Record<string, unknown>
  model?: string
  note?: string
  /** Why the program must not start now. */
  block?: string
  failure?: ProgramFailure
}

/**
 * What the main process lets a task use, or a whole team under the team's id. It holds secrets, so the executor keeps
 * it in memory only, and gets it anew after a restart.
 */
export interface TaskGrant {
  taskId: string
  root: string
  plans: Partial<Record<ChatEngineId, GrantPlan>>
  /** the project's variables that the user approved */
  environment: Record<string, string>
  /** The task needs nothing of the main process, and may go on without it. */
  background: boolean
  /** The user demands a VPN for it. */
  needsVpn: boolean
  /** The `choices` for which it was made. */
  choices: string
}

export type ExecutorSettings = Pick<AppSettings, 'chatIdleEvictMin' | 'chatMaxConcurrent' | 'chatBare' | 'claudeEffort'>

export interface ExecutorConfiguration {
  settings: ExecutorSettings
  /** Names what the user has chosen of route and login, and this run of the main process. A grant for others no longer holds. */
  choices: string
  /** How often he has chosen so in that run. Tasks that wait for the end of a limit try again then, unless it is missing. */
  choicesMade?: number
  /** How often agent programs have got other servers or plugins, which they read only when they start. Grants stay good. */
  configurations?: number
  /** The proxies through which agent programs may go out; nothing while any way will do. */
  ways?: string[]
  /** Where programs are found now: the user may have installed some since the executor was started. */
  path?: string
  grants?: TaskGrant[]
}

export type ExecutorTask = TaskRecord & { executor: 'background' }

/** What a main process that has just started needs to tell the user, since its predecessor no longer could. */
export interface Unheard<Attention> {
  /** Chats that wait for the user, and those that have ended a turn since. */
  attention: Attention[]
  /** the ids of tasks that have come to rest since */
  tasks: string[]
}

export type RecordKind = 'tasks' | 'teams' | 'chats'

export interface ExecutorSnapshot {
  /** of the log, at this moment */
  cursor: number
  /** A client that names this revision the next time gets only tasks, teams and chats that are new or changed since. */
  revision: number
  /** Not all of them fit into one answer: the client asks for the rest in the same way. */
  more: boolean
  /** in brief */
  tasks: ExecutorTask[]
  teams: TeamRecord[]
  chats: ChatMeta[]
  /** removed since */
  gone: { kind: RecordKind; id: string }[]
  /** A journal could not be written: nothing is done any more. */
  failed: boolean
  grants: Pick<TaskGrant, 'taskId' | 'background'>[]
  recovery: RecoveryIssue[]
}
