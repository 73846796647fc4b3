export { createProjectMemory } from './subsystem.ts'
