import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join, sep } from 'node:path'
import { besideWhich, originOf, worktreesDirOf } from '#main/base/git'
import { activeProfileId, isDefaultProfile } from '#main/base/platform'
import { isThere, pathKey } from '#shared/platform'
import type { PlaceToGoOn } from '#shared/project/git'

const MOST_NAMED = 30

/** What a `start` has found out in the copy: however often it is cut off, its agent is to hear all of it. */
export interface Found {
  /** the copy's commit as the agent had left it, with the user's edits that he had been given */
  asLeft?: string
  /** what was in no commit there, and just as in the main folder */
  given: string[]
  /** the trees of his work before and after the project's hooks */
  hooked?: [before: string, after: string]
  /** The project's code isn't what the agent had left. */
  differs: boolean
  /** files whose loose edits he has undone: whatever comes of the release, the copy is given them again */
  undone: string[]
  /** subjects of the commits that came into the copy on the way */
  incoming: string[]
  /** folders in which others have added migrations too */
  migrations?: string[]
  /** subjects of what was released before and taken out of the branch since: it is not brought back */
  takenOut: string[]
  /** those that he has set on commits with the user's loose edits */
  tags?: string[]
  /** files with loose edits of the user's that his work has removed or renamed, and the folder that has them as the user did */
  removed?: { paths: string[]; keptIn: string }
}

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
  /** the pane's, once it is closed */
  title?: string
  /** when the pane was found closed, and later, when the copy's packages were last looked at */
  closedAt?: number
  /** Its packages were removed since. Whatever starts there next needs them again. */
  isEmptied?: boolean
  /** The branch of the main folder that the work was begun for. Missing in copies of older versions. */
  target?: string
  /** the branch of the main folder when the user last wrote to the agent */
  lastChosen?: string
  /** up to here all work was carried over, or came from the project */
  base?: string
  /** The last commit that wasn't the agent's when the copy was to be taken to another place of the project. */
  cameFrom?: string
  /** where the copy stood when it last followed the project, with no work of its own in between, and at the end where it came to */
  followed?: string[]
  /**
   * Where the copy stood when it followed the project to a place that lacks something released. Its agent hears of that with the
   * next release.
   */
  lostFrom?: string
  /** A release puts the copy's commits on another one. */
  isReplaying?: boolean
  /** what of the main folder's loose edits the copy began without, and why */
  begunWithout?: string
  /** secrets and the like in the main folder that git was told to ignore for this copy's sake */
  hidden?: string[]
  /** of the last release, until the agent has heard the answer */
  found?: Found
  lastRelease?: { at: number; commit: string; note?: string }
}

/** What the user is told of a new copy; empty when there is nothing to say. */
export const beginningOf = ({ begunWithout, hidden = [] }: PaneCopy): string =>
  [
    ...(begunWithout ? [`В копию не вошло: ${begunWithout}.`] : []),
    ...(hidden.length > 0
      ? [`Не коммитятся и скрыты от Git в .git/info/exclude: ${hidden.slice(0, MOST_NAMED).join(', ')}.`]
      : []),
  ].join(' ')

/** A copied profile has panes with the same ids, and their agents must not meet in one copy. */
function shortId(paneId: string): string {
  const name = isDefaultProfile() ? paneId : `${activeProfileId()}\n${paneId}`
  return createHash('sha1').update(name).digest('hex').slice(0, 12)
}

/** So begin the names of the copies' own branches. */
export const OF_COPY = 'yelto/pane-'

/** The same pane of a profile always gets the same folder and branch. */
export const copyLocation = (repo: string, paneId: string) => ({
  copy: join(worktreesDirOf(repo), `p-${shortId(paneId)}`),
  branch: `${OF_COPY}${shortId(paneId)}`,
})

/** The folder is, or was, in a copy of this pane's. */
export const inOwnCopy = (folder: string, paneId: string): boolean =>
  `${pathKey(folder)}${sep}`.includes(`-worktrees${sep}p-${shortId(paneId)}${sep}`)

/** What is known of a copy that is to be made anew in its place. */
export type FormerCopy = Pick<PaneCopy, 'copy' | 'branch' | 'links'> & Partial<PaneCopy>

const COPY = /^.*-worktrees[\\/]p-([0-9a-f]{12})(?=[\\/]|$)/

/** The folder is a pane's copy, or lies in one. */
export const isInCopy = (folder: string): boolean => COPY.test(folder)

/** The pane's copy that was at this place, where its folder is gone and the project is there. */
export function goneCopy(folder: string): FormerCopy | undefined {
  const [copy, id] = COPY.exec(folder) ?? []
  return copy && !existsSync(copy) && existsSync(originOf(copy))
    ? { copy, branch: `${OF_COPY}${id}`, links: [] }
    : undefined
}

/** The copies of a team's roles lie beside their task's. */
const WORKTREE = /-worktrees[\\/](?:[^\\/]+-worktrees[\\/])*[^\\/]+/

/** The same for a folder in any worktree of a project. */
export const projectOf = (folder: string): string => besideWhich(folder.replace(WORKTREE, ''))

/** Where work that was begun in a folder can go on: a worktree that was removed stood for its project. */
export async function placeToGoOn(folder: string): Promise<PlaceToGoOn> {
  const origin = projectOf(folder)
  const project = (await isThere(origin)) ? origin : ''
  if (await isThere(folder)) return { folder, project }
  // What is left of a pane's copy is found at the launch.
  return { folder: project && originOf(folder) !== folder ? folder : project, project }
}
