export { QUIT_DEADLINES } from './deadlines.ts'
export { lazy } from './lazy.ts'
export type { Life, QuitPhase, QuitStep, StartStep, Subsystem } from './subsystem.ts'
