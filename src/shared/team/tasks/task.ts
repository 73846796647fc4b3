import type { ChatEngineId, ChatUsage } from '#shared/programs/chats'
import type { CommitRange } from '#shared/project/git'
import type { TaskMode, TeamMode } from './modes.ts'
import type { PrivateFileCopy, WorkspaceConsent, WorkspaceProfile } from './workspace.ts'

export const TASK_STATUSES = [
  'preparing',
  'queued',
  'running',
  'checking',
  'ready',
  'merging',
  'done',
  'paused',
  'failed',
  'archiving',
  'archived',
] as const
export type TaskStatus = (typeof TASK_STATUSES)[number]

const BUSY: readonly TaskStatus[] = ['preparing', 'running', 'checking', 'merging', 'archiving']

/** Work is going on that ends with the process. */
export const isBusy = (status: TaskStatus): boolean => BUSY.includes(status)

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

export const isUuid = (value: unknown): value is string => typeof value === 'string' && UUID.test(value)

/** One entry of a task's history. Their number is the task's sequence number. */
export interface TaskEvent {
  /** from 1 on, without gaps */
  seq: number
  at: number
  /** the status after the change */
  type: TaskStatus
  message: string
  /** the run that the change belongs to, also when it ends that run */
  runId?: string
}

/** Tells one state of a task or team from the next, also where only its last event is known. */
export const sequenceOf = ({ events }: { events: readonly { seq: number }[] }): number => events.at(-1)?.seq ?? 0

/** A copy of the project on a branch of its own. */
export interface TaskWorkspace {
  /** the top level of the project's repository */
  root: string
  worktree: string
  branch: string
  /** the project's branch that the result is meant for */
  targetBranch: string
  /** the commit from which the copy started */
  checkpoint: string
  /** where the user's workspace lies in the project, if not at its top: his checks run there */
  sub?: string
  /** what the set-up commands have added, or changed in submodules, and is no work of the task; a folder ends with a slash */
  leftBySetup?: string[]
  /** the private files as the set-up commands left them */
  privateAfterSetup?: PrivateFileCopy[]
}

/** A detached copy in which the task is merged into the target branch; checks run on it. */
export interface MergeCandidate {
  worktree: string
  /** the merge commit */
  commit: string
  /** the task's head that was merged */
  sourceCommit: string
  /** the target branch's head that it was merged into */
  baseCommit: string
  targetBranch: string
  /** The agent has changed nothing, or has taken it back: what is checked is the project as it was. */
  isEmpty?: boolean
  /** why it was not accepted by itself, though its checks have passed */
  doubt?: string
  /** why git could not sign the merge, where the user wants signatures */
  unsigned?: string
}

/** What a turn is about, in place of the task's own instruction. */
export interface TurnOrder {
  instruction: string
  /** what the user has written of it */
  said?: string
  /** the page's own name for the last message of that */
  messageId?: string
  /** the branch that the agent may merge into its own, besides what the user asks for */
  merges?: string
  /** the commit of that branch with which the task was in conflict */
  onto?: string
  /** It is about changes that are in no commit. The task's last commit at that time. */
  unsavedAt?: string
  /** The agent has got it, though the turn may have been cut off since. */
  heard?: true
}

/** What the user accepts with a task, or has accepted, as commits of the project's repository. */
export interface TaskChanges {
  root: string
  range: CommitRange
  targetBranch: string
  accepted: boolean
}

/** What the user should know in the chat of a task. */
export interface TaskChat {
  changes?: TaskChanges
  /** why the agent takes no more messages there */
  closed?: string
}

/** A candidate copy that no task refers to. */
export interface OrphanCandidate {
  path: string
  commit: string
  /** of what the user sees here, for the request that removes it */
  digest: string
  removable: boolean
  reason: string
}

export interface TaskQuality {
  commands: string[]
  /** for each command */
  timeoutMs: number
  /** how often a failed check goes back to the agent by itself */
  maxFixAttempts: number
}

export interface CommandResult {
  command: string
  ok: boolean
  /** the end of what it printed */
  output: string
  durationMs: number
}

export interface AllocatedPort {
  name: string
  port: number
  /** the variable in which the command finds the port */
  env: string
  check?: 'http' | 'tcp'
  reachable?: boolean
}

export interface TaskPreview {
  state: 'running' | 'stopped'
  result?: CommandResult
}

/** What the agent of a task may do unasked, beside reading. */
export const TASK_RIGHTS = ['default', 'acceptEdits', 'bypassPermissions'] as const
export type TaskRights = (typeof TASK_RIGHTS)[number]

export interface TaskRecord {
  id: string
  version: 1
  requestHash: string
  /** the top of the repository, once the copy is made */
  root: string
  /** the folder of the workspace from which the task was given; the user's choices for that count in the copy too */
  folder?: string
  /** the project's branch when the task was given, for as long as no copy names it */
  begunFor?: string
  title: string
  instruction: string
  engine: ChatEngineId
  model?: string
  mode: TaskMode
  teamMode: 'solo' | TeamMode
  ownerTeamId?: string
  quality: TaskQuality
  /** Merged by itself once all checks have passed. */
  autoMerge: boolean
  /** for its first chat in which the agent writes; what the user chooses in a chat holds for the next one too */
  permissionMode?: TaskRights
  target: { kind: 'local' }
  status: TaskStatus
  createdAt: number
  updatedAt: number
  /** automatic repairs so far */
  fixAttempts: number
  /** candidates of the present validation that were outdated by the time of their merge */
  recheckAttempts?: number
  events: TaskEvent[]
  /** as the user approved it for the present copy */
  workspaceProfile?: WorkspaceProfile
  workspace?: TaskWorkspace
  /** copies of earlier modes, the oldest first */
  previousWorkspaces?: TaskWorkspace[]
  chatId?: string
  previousChats?: string[]
  runId?: string
  /** the turn that the task waits for */
  turnId?: string
  /** of the present turn, or of the next one when this is for the agent to put right */
  order?: TurnOrder
  /** An agent of the present mode has got the task itself, though the turn may have been cut off since. */
  heard?: true
  setupChecks?: CommandResult[]
  candidate?: MergeCandidate
  candidateSetup?: CommandResult[]
  checks?: CommandResult[]
  archiveChecks?: CommandResult[]
  /** the agent's last answer */
  result?: string
  /** what the user and the agents have settled in earlier modes */
  agreed?: string
  /** of all turns */
  usage?: ChatUsage
  mergedCommit?: string
  preview?: TaskPreview
  allocatedPorts?: AllocatedPort[]
  /** why the task failed or waits */
  error?: string
  /** A stop or a restart came in the midst of its work, and nothing else is wrong with it. */
  cutOff?: true
  /** Its agent has ended the turn with a question to the user, or may have. */
  asks?: true
  /** It stands still for a while, until another agent has ended, say, or a limit is reset, and then goes on by itself. */
  waits?: true
  /** how often in a row the agent's model service did not answer; nothing in a turn that has begun at the user's click */
  outages?: number
  /** where the task stood before its agent's present turn, or while its merge waits: if nothing comes of that, the result counts */
  stood?: StandingResult
}

/** The user can accept the result, or read it. */
export type StandingResult = 'ready' | 'done'

/** What the user has written to the agent and it has not got yet. */
export const unheardIn = ({ order }: Pick<TaskRecord, 'order'>): string => (!order?.heard && order?.said) || ''

/** Why the agent has not taken a turn, by the task as its start has left it. One that waits for a place begins by itself. */
export const refusalOf = ({ status, turnId, error }: Pick<TaskRecord, 'status' | 'turnId' | 'error'>): string =>
  status === 'queued' || (status === 'running' && turnId) ? '' : error || 'Ход не принят'

/** The task is at work or will be, and nobody has to do anything for that. It ends with the process. */
export const goesOnByItself = ({ status, waits }: Pick<TaskRecord, 'status' | 'waits'>): boolean =>
  isBusy(status) || waits === true

export interface TaskCreateInput {
  /** chosen by the caller: the same request with the same id creates nothing a second time */
  id: string
  root: string
  /** for a role of a team, that of the integrating task */
  folder?: string
  title: string
  instruction: string
  engine: ChatEngineId
  model?: string
  mode?: TaskMode
  teamMode?: 'solo' | TeamMode
  ownerTeamId?: string
  quality?: TaskQuality
  autoMerge?: boolean
  permissionMode?: TaskRights
  /** The user has seen the commands that will run, and that a copy is made. */
  confirmedQuality: boolean
  workspaceConsent?: WorkspaceConsent
  /** `background` is for the executor. */
  execution?: 'background'
}

export interface TaskModeInput {
  id: string
  mode: TaskMode
  /** what the next turn is to bring */
  instruction: string
  quality?: TaskQuality
  autoMerge?: boolean
  confirmed: boolean
  /** the number of events of the task that the user saw */
  expectedSequence: number
  workspaceConsent?: WorkspaceConsent
}

export interface CandidateCleanupInput {
  root: string
  path: string
  digest: string
  confirmed: boolean
}

/** The commit of a removed candidate stays reachable under the ref. */
export interface CandidateCleanup {
  retainedRef: string
  commit: string
}

/** A journal that was found damaged. */
export interface RecoveryIssue {
  file: string
  message: string
  /** restored from its backup */
  recovered: boolean
  /** where the damaged file is kept */
  preserved?: string
}
