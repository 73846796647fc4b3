export {
  claudeIn,
  claudeVersion,
  type LateOption,
  optionsUnknownTo,
  supportsMcpConfigFlag,
  withAllRightsOffered,
  withPresentInstructions,
} from './claude-caps.ts'
export {
  hasOutsideEnvironments,
  IN_COPY,
  IN_TASK_COPY,
  LOOPBACK,
  ownEnvironment,
  withDirectLoopback,
} from './environment.ts'
export { type Exit, findProgram, type Place, type Program, startProgram } from './program.ts'
export { readMessages } from './read-messages.ts'
export { endWithApplication } from './watchdog.ts'
export { admitProgram, hasWay, limitWays } from './ways.ts'
