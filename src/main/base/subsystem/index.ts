export { QUIT_DEADLINES } from './deadlines.ts'
export { lazy } from './lazy.ts'
export type { Life, QuitPhase, StartStep, Step, Subsystem, UpkeepStep } from './subsystem.ts'
