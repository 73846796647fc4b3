export {
  type AgentPage,
  agentPlace,
  gotoAgentChat,
  gotoRoutines,
  initAgents,
  useAgentChats,
  useAgents,
} from './agents.ts'
export { type AgentSummary, summarizeAgent } from './summary.ts'
