import { flag, pathText, text, texts } from '#shared/base'
import type {
  BranchHead,
  ConnectionInput,
  IntegrationConnection,
  IntegrationOperation,
  PullInput,
  TrackerKind,
  TrackerPage,
} from '#shared/project/integrations'
import type { ExecutionSummary, ExecutorSnapshot } from '#shared/team/executor'
import type {
  CandidateCleanup,
  CandidateCleanupInput,
  OrphanCandidate,
  ProjectSetupInput,
  ProjectSetupPreview,
  ProjectSetupResult,
  RecoveryIssue,
  TaskChat,
  TaskCreateInput,
  TaskMode,
  TaskModeInput,
  TaskRecord,
  TeamCreateInput,
  TeamRecord,
  WorkspaceProfile,
} from '#shared/team/tasks'
import { list, objectOf, optional, passedOn } from '../arguments.ts'
import { event, request } from '../members.ts'

const taskId = { id: text }
const teamId = { id: text }

export const tasks = {
  /** The newest first. In brief: without outputs, and with long texts cut. */
  tasksList: request('tasks:list').answers<TaskRecord[]>(),
  /** The whole record. */
  taskDetails: request('tasks:details', list(taskId)).answers<TaskRecord>(),
  taskChat: request('tasks:chat', list({ chatId: text })).answers<TaskChat>(),
  taskRecoveryIssues: request('tasks:recoveryIssues').answers<RecoveryIssue[]>(),
  taskResumeSetup: request('tasks:resumeSetup', list(taskId, { digest: text }, { confirmed: flag })).answers<void>(),
  /** What a writing task in the folder would use, for the user's review. */
  taskWorkspace: request('tasks:workspace', list({ root: pathText })).answers<WorkspaceProfile>(),
  taskCreate: request('tasks:create', list({ input: objectOf<TaskCreateInput>() })).answers<TaskRecord>(),
  /** `text` is what the user writes to the agent, if anything. */
  taskStart: request('tasks:start', list(taskId, { text: optional(text) })).answers<TaskRecord>(),
  taskModeProfile: request(
    'tasks:modeProfile',
    list(taskId, { mode: passedOn<TaskMode>() }),
  ).answers<WorkspaceProfile>(),
  taskChangeMode: request('tasks:changeMode', list({ input: objectOf<TaskModeInput>() })).answers<TaskRecord>(),
  taskOrphanCandidates: request('tasks:orphanCandidates', list({ root: pathText })).answers<OrphanCandidate[]>(),
  taskCleanupCandidate: request(
    'tasks:cleanupCandidate',
    list({ input: objectOf<CandidateCleanupInput>() }),
  ).answers<CandidateCleanup>(),
  taskCheck: request('tasks:check', list(taskId)).answers<void>(),
  taskMerge: request('tasks:merge', list(taskId)).answers<void>(),
  taskStop: request('tasks:stop', list(taskId)).answers<void>(),
  taskRun: request('tasks:run', list(taskId)).answers<void>(),
  taskStopPreview: request('tasks:stopPreview', list(taskId)).answers<void>(),
  taskArchive: request('tasks:archive', list(taskId)).answers<void>(),
  taskRestore: request('tasks:restore', list(taskId)).answers<void>(),
  /** Files in no commit, which would go with the copies of these tasks. */
  tasksOnlyInCopies: request('tasks:onlyInCopies', list({ ids: texts })).answers<string[]>(),
  /** `discard`: the user has been told of those files. */
  taskRemove: request('tasks:remove', list(taskId, { discard: flag })).answers<void>(),
  /** What the user must answer before the task that he has ordered begins; empty when he has. */
  onTaskQuestion: event('tasks:question', { skipsAuxiliary: true }).carries<string>(),
  /** The tasks that have changed, in brief. */
  onTasksChanged: event('tasks:changed', { skipsAuxiliary: true }).carries<TaskRecord[]>(),
  /** The ids of tasks that have been removed. */
  onTasksGone: event('tasks:gone', { skipsAuxiliary: true }).carries<string[]>(),

  teamsList: request('teams:list').answers<TeamRecord[]>(),
  teamCreate: request('teams:create', list({ input: objectOf<TeamCreateInput>() })).answers<TeamRecord>(),
  teamStart: request('teams:start', list(teamId)).answers<void>(),
  teamStop: request('teams:stop', list(teamId)).answers<void>(),
  teamRemove: request('teams:remove', list(teamId, { discard: flag })).answers<void>(),
  onTeamsChanged: event('teams:changed', { skipsAuxiliary: true }).carries<TeamRecord[]>(),

  /** The receipts of the executor's commands, the newest first. */
  executionOperations: request('execution:operations').answers<ExecutionSummary[]>(),
  executionReconnect: request('execution:reconnect').answers<ExecutorSnapshot>(),
  executionReconcile: request('execution:reconcile', list({ id: text })).answers<void>(),
  executionReview: request(
    'execution:review',
    list({ id: text }, { digest: text }, { confirmed: flag }),
  ).answers<void>(),
  onExecutionOffline: event('execution:offline').carries<{ message: string }>(),

  integrationsList: request('integrations:list').answers<IntegrationConnection[]>(),
  integrationsConnect: request(
    'integrations:connect',
    list({ input: passedOn<ConnectionInput>() }),
  ).answers<IntegrationConnection>(),
  integrationsRemove: request('integrations:remove', list({ id: text }, { confirmed: flag })).answers<void>(),
  integrationsItems: request(
    'integrations:items',
    list(
      { id: text },
      { kind: passedOn<TrackerKind>() },
      { cursor: passedOn<string | undefined>() },
      { ref: passedOn<string>() },
    ),
  ).answers<TrackerPage>(),
  integrationsOperations: request('integrations:operations').answers<IntegrationOperation[]>(),
  integrationsCreatePull: request(
    'integrations:createPull',
    list({ input: passedOn<PullInput>() }),
  ).answers<IntegrationOperation>(),
  integrationsReconcile: request('integrations:reconcile', list({ id: text })).answers<IntegrationOperation>(),
  integrationsBranch: request('integrations:branch', list({ root: pathText })).answers<BranchHead>(),

  projectSetupInspect: request(
    'projectSetup:inspect',
    list({ root: passedOn<string>() }),
  ).answers<ProjectSetupPreview>(),
  projectSetupInitialize: request(
    'projectSetup:initialize',
    list({ input: objectOf<ProjectSetupInput>() }),
  ).answers<ProjectSetupResult>(),
}
