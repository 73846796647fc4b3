export type { AgentTabs } from './agents/types.ts'
export { type Browser, createBrowser } from './subsystem.ts'
