export { type AgentPage, gotoAgentChat, initAgents, useAgentChats, useAgents } from './agents.ts'
export { type AgentSummary, summarizeAgent } from './summary.ts'
