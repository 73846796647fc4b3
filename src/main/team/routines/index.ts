export { createRoutines, type Routines } from './subsystem.ts'
