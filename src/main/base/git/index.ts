export { activatedIn } from './activated.ts'
export { broughtPackages } from './brought-packages.ts'
export { buildsIn, isOfCmake, isOfConan } from './builds.ts'
export { cargoEnvironment } from './cargo-target.ts'
export { checkoutState } from './checkout-state.ts'
export {
  commitAt,
  type Differences,
  differences,
  differing,
  remade,
  type Version,
} from './commits.ts'
export { committedChanges, committedDiff } from './committed.ts'
export { BESIDE_DATABASE, DATABASE_HEAD, databaseOf, isOfDatabase } from './databases.ts'
export { howToRestoreLetters, lostLetters } from './encodings.ts'
export { isCommitting, untilCommitted, whenUnlocked, withGitTurn } from './git-turn.ts'
export { goEnvironment, goWorkspaceFor } from './go-workspace.ts'
export { agentGitEnvironment, guardFor, hooksEnvironment, leavesOutHooks, type OwnStep } from './guard.ts'
export { commitAsAuthor, isRefusedByHook } from './hook-commits.ts'
export { hooksDirOf } from './hooks.ts'
export { ignoredAmong, ignoredBefore, keepRules, rulesFor } from './ignored.ts'
export { inShell } from './in-shell.ts'
export { plainFilesIn } from './index-file.ts'
export { openJournal } from './journal.ts'
export { HOW_TO_JOIN_MIGRATIONS, howToJoinDrizzle, partedMigrations } from './migrations.ts'
export { keepToFiles } from './moved-branch.ts'
export {
  moveTo,
  pastUntouched,
  requireUnlockedBranch,
  restoreUntouched,
  wholly,
  withoutFormerRecords,
} from './moves.ts'
export { gitToTrust, obstacleTo } from './obstacles.ts'
export { ownerOf, requireOwnRepository } from './ownership.ts'
export { GIT_ENV, GIT_SAFE_ARGS, type GitGuard, gitBin, isGitLocked, TEXT_GREP } from './process.ts'
export { APART_FROM_MERGE, HOW_TO_PULL } from './push.ts'
export { isMade, placesOf, reflogOf, wasRenamed } from './reflog.ts'
export { commitsOnlyIn, repositoriesIn, servicesIn } from './repositories-inside.ts'
export {
  authorshipOf,
  type BranchTip,
  besideWhich,
  branchOf,
  chosenBranch,
  commonDirOf,
  discardDirOf,
  fileToOpen,
  followsOther,
  gitDirOf,
  goneUpstream,
  headOf,
  lastCommitOf,
  originOf,
  placeAfterCopy,
  prefixOf,
  projectTopOrNone,
  recordedAt,
  referenceAt,
  refForCopy,
  tipOf,
  topLevelOf,
  topLevelOrNone,
  worktreesDirOf,
  worktreesDirsOf,
} from './repository.ts'
export { gitRevision, repoPath, safeFile } from './revisions.ts'
export {
  eachRecord,
  gitFailure,
  gitLine,
  gitLineOrEmpty,
  gitList,
  runGit,
  runGitBytes,
  runGitOnPaths,
  runGitWithHooks,
  shortened,
} from './runner.ts'
export { checkOutMore } from './sparse.ts'
export { gitStatus, operationIn } from './status.ts'
export {
  bringSubmoduleCommits,
  changedSubmodules,
  clonesCommitted,
  filesInEmptySubmodules,
  fillSubmodules,
  hasOwnWork,
  howToJoinSubmodules,
  idleSubmodules,
  isLeftBehind,
  ownSubmodules,
  submoduleMerges,
  submodulesInIndex,
} from './submodules.ts'
export { createGit } from './subsystem.ts'
export { bringBackTakenOut, keepTakenOut } from './taken-out.ts'
export { startGitInThread } from './thread.ts'
export {
  BUILT,
  type Committable,
  committable,
  commitUnasked,
  isDependencyFolder,
  isMerging,
  isOutputFolder,
  isPersonalFile,
  isPrivateFile,
  isSameIn,
  type LeftOut,
  MOST_NEW_FILES,
  OUTPUT_FOLDERS,
  sayLeftOut,
} from './unasked.ts'
export {
  authorIn,
  batchIn,
  behindLinks,
  changedEntries,
  changedInCopied,
  conflictedFiles,
  conflictsIn,
  filesOf,
  filtersOf,
  isBehindLink,
  knowsAuthor,
  looseEntries,
  overlookedIn,
  runAsAuthor,
  SAFE_WRITE,
  trackedIn,
  untouchedIn,
  writeMissing,
} from './working-tree.ts'
export {
  addWorktree,
  bringKeysOfGitCrypt,
  CACHE_OF_DVC,
  foldersOfCommits,
  listWorktrees,
  programsIn,
  removeIgnored,
  removeOwnCopy,
  requireUnused,
  worktreesWithin,
} from './worktrees.ts'
export { GitBusyError, underLock, withGitWrite } from './write-lock.ts'
