import { join, relative, sep } from 'node:path'
import {
  branchOf,
  changedEntries,
  changedInCopied,
  commitsOnlyIn,
  commonDirOf,
  filesInEmptySubmodules,
  gitDirOf,
  headOf,
  inShell,
  isSameIn,
  reflogOf,
  repositoriesIn,
  submodulesInIndex,
  topLevelOrNone,
  worktreesWithin,
} from '#main/base/git'
import { isInside, isThere, pathKey } from '#shared/platform'
import { broughtInto } from './contents/brought.ts'
import { hasMore, newWork } from './new-work.ts'
import type { PaneCopy } from './pane-copy.ts'
import { entryAt } from './working-tree.ts'

interface WorkInside {
  /** of the repository */
  path: string
  files: number
  commits: number
}

/**
 * Work in the repositories that lie in the project: no release takes it along. Those that are ignored there the copy was given
 * whole, and what the user had changed in them himself is none. Of others, which only the index names, the agent has made a clone.
 */
export async function workInside({ repo, copy }: PaneCopy): Promise<WorkInside[]> {
  const { trees } = await broughtInto(copy)
  const found: WorkInside[] = []
  for (const path of await repositoriesIn(copy)) {
    const tree = trees.find((tree) => `${path}/`.startsWith(`${tree.path}/`))
    if (!tree && !(await submodulesInIndex(copy)).includes(path)) continue
    const [own, main] = [join(copy, path), join(repo, path)]
    const work = { path, files: 0, commits: await commitsOnlyIn(own, main) }
    for (const { path: file } of await changedInCopied(own)) {
      const entry = await entryAt(join(own, file))
      const isChanged = entry
        ? Math.floor(entry.ctimeMs) > (tree?.at ?? 0) && !(await isSameIn(main, own, file))
        : await isThere(join(main, file))
      if (isChanged) work.files++
    }
    found.push(work)
  }
  return found
}

/** New files, in the copy and the worktrees there, in the folders of repositories that these don't have. */
export async function workUnseen({ repo, copy }: PaneCopy): Promise<string[]> {
  const found: string[] = []
  for (const place of [copy, ...(await worktreesWithin(repo, copy))]) {
    if (!(await isThere(join(place, '.git')))) continue
    const files = await filesInEmptySubmodules(place, repo)
    found.push(...files.map((path) => relative(copy, join(place, path)).replaceAll(sep, '/')))
  }
  return found
}

export interface WorkApart {
  /** of the worktree: in the copy, or whole */
  path: string
  /** its branch, or else its commit */
  branch: string
  /** what git is to do in the copy to bring that work there */
  step: string
  files: number
  commits: number
}

/** Codex gives the same name to the worktree that it makes for a forked conversation, elsewhere. */
const COPY_OF_PANE = /-worktrees[\\/]p-[0-9a-f]{12}$/i

/** The worktree of the repository in which the folder lies, unless that is a pane's copy. It may lie in another pane's. */
async function worktreeAround({ repo }: PaneCopy, folder: string): Promise<string[]> {
  const top = folder && (await topLevelOrNone(folder).catch(() => ''))
  if (!top || COPY_OF_PANE.test(top)) return []
  return isInside(join(await commonDirOf(repo), 'worktrees'), await gitDirOf(top)) ? [top] : []
}

/**
 * Work in worktrees that the agent has made for a feature each: those in its copy, and the one in which it is at work, if
 * `folder` lies in one. No release takes it along. For `serversCount` see `newWork`.
 */
export async function workApart(
  paneCopy: PaneCopy,
  serversCount: boolean | 'inTarget',
  folder = '',
): Promise<WorkApart[]> {
  const { repo, copy } = paneCopy
  const places = [...(await worktreesWithin(repo, copy)), ...(await worktreeAround(paneCopy, folder))]
  const own = places.length > 0 ? await headOf(copy) : ''
  const found = new Map<string, WorkApart>()
  for (const place of places) {
    if (found.has(pathKey(place)) || !(await isThere(join(place, '.git')))) continue
    const [head, stood] = [await headOf(place), await reflogOf(place, 'HEAD')]
    const branch = (await branchOf(place)) || head.slice(0, 8)
    // What was there before is none of his.
    const begun = { ...paneCopy, cameFrom: stood.at(-1)?.commit }
    // What he has merged into the copy counts there.
    const isOwn = head !== '' && (await hasMore(begun, head, own))
    const { commits, since } = isOwn ? await newWork(begun, head, serversCount) : { commits: [], since: '' }
    // Below may be edits of the user's that a release has taken out of the copy: merged, they would be the agent's.
    const isOnOthers = commits.length > 0 && since !== '' && (await hasMore(paneCopy, since, own))
    found.set(pathKey(place), {
      path: isInside(copy, place) ? relative(copy, place).replaceAll(sep, '/') : place,
      branch,
      step: isOnOthers ? `cherry-pick ${since.slice(0, 8)}..${inShell(branch)}` : `merge ${inShell(branch)}`,
      files: (await changedEntries(place)).length,
      commits: commits.length,
    })
  }
  return [...found.values()].filter(({ files, commits }) => files + commits > 0)
}
