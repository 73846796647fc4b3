export { createVoice, type Voice } from './subsystem.ts'
