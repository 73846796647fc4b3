export { type AgentRecord, type AgentRegistry, agentView } from './agent-registry.ts'
export { createSubAgents } from './sub-agents.ts'
