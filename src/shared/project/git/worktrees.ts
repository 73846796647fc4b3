/** The most worktrees that one request creates. */
export const MAX_WORKTREES = 16
export const WORKTREE_PREFIX = 'yelto/wt-'

/** The branch for one of several worktrees, unless it is taken, in letters that every program takes. */
export const worktreeBranch = (prefix: string | undefined, number: number): string =>
  `${prefix?.trim() || WORKTREE_PREFIX}${number}`
    .replace(/[^A-Za-z0-9._/]+/g, '-')
    .replace(/\/+/g, '/')
    .replace(/^[-/.]+|[-/.]+$/g, '')

export interface WorkspaceGitInfo {
  repo: boolean
  toplevel?: string
  branch?: string
  hasCommits?: boolean
  worktreesDir?: string
  /** why the folder cannot take worktrees */
  message?: string
}

export interface WorktreeItem {
  path: string
  /** empty on a detached HEAD */
  branch: string
  isMain: boolean
  head?: string
  detached: boolean
  locked: boolean
}

export interface WorktreeList {
  ok: boolean
  toplevel?: string
  items: WorktreeItem[]
  error?: string
}

export interface WorktreeOrder {
  count: number
  prefix?: string
}

export interface CreatedWorktree {
  path: string
  branch: string
  /** the workspace's own subfolder inside the new worktree */
  terminalCwd: string
}

export interface CreatedWorktrees {
  ok: boolean
  /** also those made before a failure */
  created: CreatedWorktree[]
  error?: string
}

export interface WorktreeRemoval {
  path: string
  branch?: string
  deleteBranch: boolean
  force: boolean
}

/** Of a worktree that can be removed. */
export interface RemovalCheck {
  /** those that are on no branch, and go with it; nothing when that is not known */
  commits?: string[]
}

const MOST_NAMED = 5

/** For a question or a refusal. */
export const namedFiles = (paths: readonly string[]): string =>
  paths.slice(0, MOST_NAMED).join(', ') + (paths.length > MOST_NAMED ? '…' : '')

/** Why a worktree goes only by force that has files which git doesn't show and nobody else has. */
export const sayHidden = (paths: readonly string[]): string =>
  `Только здесь есть новые или изменённые файлы, которых не видит Git: ${namedFiles(paths)}. ` +
  'Перенесите нужное в папку проекта или удалите копию принудительно.'

export interface AgentConfigFile {
  key: string
  label: string
  scope: 'global' | 'project'
  path: string
  exists: boolean
  kind: 'markdown' | 'json'
}

/** Beside a copy: what is on its way into it. */
export const partOf = (copy: string): string => `${copy}.part`

const CHECK_FOLDER = /(?:^|[\\/])check-(?:[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-)?[0-9a-f]{12}[\\/]*$/i

/** A task removes its worktrees itself, and breaks when somebody else does. */
export const isTaskWorktree = (path: string, branch = ''): boolean =>
  /^yelto\/task-/i.test(branch.trim()) || CHECK_FOLDER.test(path)
