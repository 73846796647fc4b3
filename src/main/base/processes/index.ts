export { ownEnvironment } from './environment.ts'
export { type Exit, findProgram, type Place, type Program, startProgram } from './program.ts'
export { readMessages } from './read-messages.ts'
export { endWithApplication } from './watchdog.ts'
