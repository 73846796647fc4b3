export type FileStatus = 'modified' | 'added' | 'deleted' | 'renamed' | 'copied' | 'untracked' | 'conflict'

export interface ChangedFile {
  /** relative to the top level, with forward slashes */
  path: string
  status: FileStatus
  /** The index differs from HEAD. */
  staged: boolean
  /** The working file differs from the index. */
  unstaged: boolean
  renamedFrom?: string
  add?: number
  del?: number
  binary?: boolean
  /** A submodule whose own files have changed: only a commit in it can be taken into the index. */
  changedInside?: boolean
  /** A new file that belongs into no commit: a secret, or something of the dependencies. */
  isPrivate?: boolean
}

/** What git has begun and not finished. `reverts`, `cherry-picks`: more commits follow than the present one. */
export type GitOperation = 'merge' | 'rebase' | 'revert' | 'reverts' | 'cherry-pick' | 'cherry-picks'

export interface GitStatusSnapshot {
  root: string
  repo: boolean
  toplevel?: string
  /** what git keeps about this checkout: it changes with each commit, also without any change of a file */
  gitDir?: string
  operation?: GitOperation
  /** where `root` lies inside the top level; empty at the top level itself */
  prefix?: string
  branch?: string
  /** where its commits are published, as "origin/main" */
  upstream?: string
  hasCommits: boolean
  ahead?: number
  behind?: number
  files: ChangedFile[]
  /** Stands for HEAD and the index. Absent when they moved during the read. */
  revision?: string
  ts: number
  error?: string
  /** Git would run programs that the repository names, so the user has to trust it first. */
  needsTrust?: true
}

/** The revisions are absent, and there are no hunk ids, when something moved during the read. */
export interface GitDiffRecord {
  ok: boolean
  path: string
  staged: boolean
  diff: string
  truncated?: boolean
  binary?: boolean
  error?: string
  revision?: string
  fileRevision?: string
  diffRevision?: string
  hunkIds?: string[]
}

/** What one commit has changed, or all after `from` up to it. */
export interface CommitRange {
  from?: string
  to: string
}

export interface CommittedChanges {
  files: ChangedFile[]
  error?: string
}

export interface GitLogEntry {
  hash: string
  short: string
  author: string
  ts: number
  subject: string
}

export type GitAction =
  | { kind: 'stage-hunk' | 'unstage-hunk'; path: string; fileRevision: string; hunkId: string }
  | { kind: 'stage' | 'unstage'; paths: string[] }
  | { kind: 'commit' | 'commit-push'; message: string }
  | { kind: 'push' }
  /** Tells the repository in whose name the user commits. */
  | { kind: 'set-author'; name: string; email: string }
  | { kind: 'discard'; path: string; fileRevision: string }
  | { kind: 'revert'; commit: string }

export interface GitActionRequest {
  root: string
  /** the revision that the user was shown */
  revision: string
  /** the branch that he was shown, for what is done to that one */
  branch?: string
  action: GitAction
}

/** `committed` and `backup` are told also when a later step failed. */
export interface GitActionResult {
  ok: boolean
  committed?: string
  backup?: string
  error?: string
  /** There is no commit because git doesn't know in whose name. */
  lacksAuthor?: boolean
}
