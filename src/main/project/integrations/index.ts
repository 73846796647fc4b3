export { createIntegrations } from './subsystem.ts'
