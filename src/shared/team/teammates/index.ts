export * from './agent.ts'
export { parseCron } from './cron.ts'
export * from './routine.ts'
export { nextRun, normalizeSchedule, validateSchedule } from './schedule.ts'
