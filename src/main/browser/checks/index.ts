export { createBrowserChecks } from './subsystem.ts'
