import { createHash } from 'node:crypto'
import { join, sep } from 'node:path'
import { worktreesDirOf } from '#main/base/git'
import { pathKey } from '#shared/platform'

/** A linked worktree on a branch of its own, in which one pane's agent works. */
export interface PaneCopy {
  paneId: string
  workspaceId?: string
  /** the main folder */
  repo: string
  copy: string
  /** the workspace's own subfolder inside the copy */
  cwd: string
  branch: string
  /** folders of the copy that are links into the main folder */
  links: string[]
  createdAt: number
  lastRelease?: { at: number; commit: string; note?: string }
}

const shortId = (paneId: string) => createHash('sha1').update(paneId).digest('hex').slice(0, 12)

/** The same pane always gets the same folder and branch. */
export const copyLocation = (repo: string, paneId: string) => ({
  copy: join(worktreesDirOf(repo), `p-${shortId(paneId)}`),
  branch: `yelto/pane-${shortId(paneId)}`,
})

/** The folder is, or was, in a copy of this pane's. */
export const inOwnCopy = (folder: string, paneId: string): boolean =>
  `${pathKey(folder)}${sep}`.includes(`-worktrees${sep}p-${shortId(paneId)}${sep}`)

/** The place in the main folder that a folder in some pane's copy stands for; any other folder as it is. */
export const originOf = (folder: string): string => folder.replace(/-worktrees[\\/]p-[0-9a-f]{12}(?=[\\/]|$)/i, '')
