export { extractJson } from './decision.ts'
export { createWorkspaceAgents, type WorkspaceAgentsService } from './subsystem.ts'
