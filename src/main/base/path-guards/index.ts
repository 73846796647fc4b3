export { existingFolder } from './existing-folder.ts'
export {
  assertPlainPath,
  PathGuardError,
  realpathDeepest,
  resolveInside,
  resolveInsideAny,
  resolveRoot,
} from './guards.ts'
export { holdInside, READ_AT_ONCE } from './held.ts'
export { projectFile, projectText } from './project-file.ts'
