export { type Agents, createAgents } from './subsystem.ts'
