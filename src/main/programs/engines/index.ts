export { createEngines } from './subsystem.ts'
