export { syncPhoneSkill } from './agents/skill.ts'
export { createPhone } from './subsystem.ts'
