export { createStatistics } from './subsystem.ts'
