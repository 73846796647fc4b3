export { type Activity, useActivityTexts, useAgentActivity } from './activity.ts'
export { AgentStatusIcon } from './status-icon.tsx'
export {
  asksUser,
  initAgentStatuses,
  isInTurn,
  useAgentStatusStore,
  useAsksToStart,
  usePaneFinishedAt,
  usePaneStatus,
} from './store.ts'
export { endedByRestart, mayRestart, programInTerminal, runningIn } from './terminal-program.ts'
export {
  AGENT_STATUS_TITLES,
  confirmArchive,
  cutOffByArchive,
  type StatusCounts,
  useWorkspaceStatus,
  workspaceTitle,
} from './workspace-status.ts'
