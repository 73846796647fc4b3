export { createProgramStart } from './program-start.ts'
