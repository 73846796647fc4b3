export { createDiscovery } from './subsystem.ts'
