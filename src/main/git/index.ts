export { openJournal } from './journal.ts'
export {
  branchOf,
  commonDirOf,
  discardDirOf,
  headOf,
  prefixOf,
  topLevelOf,
  worktreesDirOf,
} from './repository.ts'
export { gitRevision, repoPath, safeFile } from './revisions.ts'
export {
  GIT_SAFE_ARGS,
  gitBin,
  gitFailure,
  gitLine,
  gitLineOrEmpty,
  gitList,
  runGit,
  runGitOnPaths,
  runGitWithHooks,
} from './runner.ts'
export { gitStatus } from './status.ts'
export { createGit } from './subsystem.ts'
export { listWorktrees } from './worktrees.ts'
export { GitBusyError, withGitWrite } from './write-lock.ts'
