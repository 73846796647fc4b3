export { createAgentRuns } from './runs.ts'
