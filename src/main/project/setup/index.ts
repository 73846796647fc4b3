export { createProjectSetup } from './subsystem.ts'
