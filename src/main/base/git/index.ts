export { agentGitEnvironment, guardFor, leavesOutHooks, type OwnStep } from './guard.ts'
export { openJournal } from './journal.ts'
export { gitToTrust, obstacleTo } from './obstacles.ts'
export { requireOwnRepository } from './ownership.ts'
export { GIT_SAFE_ARGS, type GitGuard, gitBin } from './process.ts'
export {
  branchOf,
  commonDirOf,
  discardDirOf,
  headOf,
  prefixOf,
  topLevelOf,
  topLevelOrNone,
  worktreesDirOf,
} from './repository.ts'
export { gitRevision, repoPath, safeFile } from './revisions.ts'
export {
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
