export { syncBrowserSkill } from './access/skill.ts'
export { createBrowserTools } from './subsystem.ts'
