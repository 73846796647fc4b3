import { list } from '../arguments.ts'
import { event, request } from '../members.ts'

export const tasks = {
  tasksList: request('tasks:list'),
  taskRecoveryIssues: request('tasks:recoveryIssues'),
  taskResumeSetup: request('tasks:resumeSetup', list('id', 'digest', 'confirmed')),
  taskWorkspace: request('tasks:workspace', list('root')),
  taskCreate: request('tasks:create', list('input')),
  taskStart: request('tasks:start', list('id')),
  taskModeProfile: request('tasks:modeProfile', list('id', 'mode')),
  taskChangeMode: request('tasks:changeMode', list('input')),
  taskOrphanCandidates: request('tasks:orphanCandidates', list('root')),
  taskCleanupCandidate: request('tasks:cleanupCandidate', list('input')),
  taskCheck: request('tasks:check', list('id')),
  taskMerge: request('tasks:merge', list('id')),
  taskStop: request('tasks:stop', list('id')),
  taskRun: request('tasks:run', list('id')),
  taskStopPreview: request('tasks:stopPreview', list('id')),
  taskArchive: request('tasks:archive', list('id')),
  taskRestore: request('tasks:restore', list('id')),
  onTasksChanged: event('tasks:changed', { skipsAuxiliary: true }),

  teamsList: request('teams:list'),
  teamCreate: request('teams:create', list('input')),
  teamStart: request('teams:start', list('id')),
  teamStop: request('teams:stop', list('id')),
  onTeamsChanged: event('teams:changed', { skipsAuxiliary: true }),

  executionOperations: request('execution:operations'),
  executionReconnect: request('execution:reconnect'),
  executionReconcile: request('execution:reconcile', list('id')),
  executionReview: request('execution:review', list('id', 'digest', 'confirmed')),
  onExecutionOffline: event('execution:offline'),

  integrationsList: request('integrations:list'),
  integrationsConnect: request('integrations:connect', list('input')),
  integrationsRemove: request('integrations:remove', list('id', 'confirmed')),
  integrationsItems: request('integrations:items', list('id', 'kind', 'cursor', 'ref')),
  integrationsOperations: request('integrations:operations'),
  integrationsCreatePull: request('integrations:createPull', list('input')),
  integrationsReconcile: request('integrations:reconcile', list('id')),
  integrationsBranch: request('integrations:branch', list('root')),

  projectSetupInspect: request('projectSetup:inspect', list('root')),
  projectSetupInitialize: request('projectSetup:initialize', list('input')),
}
