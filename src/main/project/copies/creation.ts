import { existsSync } from 'node:fs'
import { realpath, rename, rmdir } from 'node:fs/promises'
import { basename, join, relative, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import {
  addWorktree,
  branchOf,
  checkoutState,
  chosenBranch,
  commonDirOf,
  gitDirOf,
  gitFailure,
  gitLineOrEmpty,
  headOf,
  obstacleTo,
  ownerOf,
  prefixOf,
  projectTopOrNone,
  reflogOf,
  sayLeftOut,
  servicesIn,
  tipOf,
  withGitTurn,
  worktreesDirOf,
  worktreesWithin,
} from '#main/base/git'
import { excludeServiceFiles } from '#main/project/files'
import { isInside, isMissing, namesIn, pathKey } from '#shared/platform'
import { namedFiles } from '#shared/project/git'
import type { Workspace } from '#shared/window/state'
import { bringEdits, firstEdits } from './edits.ts'
import { copyLocation, type FormerCopy, type PaneCopy } from './pane-copy.ts'
import { isOfFormerHistory, reattach } from './reattachment.ts'
import { entryAt, moveEntry } from './working-tree.ts'

const POLL_MS = 200
const PATH_TOO_LONG = /GIT_DIR'? too big|File ?name too long/i

/** As when the user has found an agent's work in its copy: git takes what is committed here for a change of that. */
const COPIED_WORKTREE =
  'папка скопирована вместе с файлом .git, и git у неё общий с прежней. ' +
  'Удалите здесь этот файл и создайте репозиторий заново или клонируйте проект'

export interface RepoInfo {
  /** the main folder */
  repo: string
  /** where the asked folder lies in it */
  sub: string
  /** why no copy can be begun from the main folder as it is now */
  obstacle?: string
}

/** Nothing outside a repository, in a linked worktree and in a folder that its repository ignores. */
export async function repoInfo(root: string): Promise<RepoInfo | undefined> {
  try {
    const top = await projectTopOrNone(root)
    if (!top) return undefined
    const repo = resolve(top)
    if (!isInside(await realpath(repo), await realpath(root))) return undefined // the repository names another folder
    const [gitDir, common, sub, head, branch] = await Promise.all([
      gitDirOf(repo),
      commonDirOf(repo),
      prefixOf(root),
      headOf(repo),
      branchOf(repo),
    ])
    if (pathKey(gitDir) !== pathKey(common)) {
      return (await ownerOf(root, repo, common)) === 'another' ? { repo, sub, obstacle: COPIED_WORKTREE } : undefined
    }
    if (sub && (await gitLineOrEmpty(repo, ['--no-literal-pathspecs', 'check-ignore', `./${sub}`]))) return undefined
    if (!head) return { repo, sub, obstacle: 'в репозитории ещё нет ни одного коммита' }
    if (!branch) return { repo, sub, obstacle: 'в основной папке не выбрана ветка: detached HEAD' }
    return { repo, sub, obstacle: (await obstacleTo(root))?.reason }
  } catch (error) {
    // Without git there are no copies.
    return isMissing(error) ? undefined : { repo: root, sub: '', obstacle: gitFailure(error) }
  }
}

/**
 * Why a folder of several repositories is shared, as it is without one around them: no release would take along what agents do in
 * them. Empty for all others.
 */
export async function whyOfSeveral(root: string): Promise<string> {
  const inside = await servicesIn(root)
  return inside.length > 0 ? `внутри папки свои репозитории (${namedFiles(inside)})` : ''
}

/** Why the panes of a workspace can get no copies; empty when they can. */
export async function whyShared(root: string): Promise<string> {
  const info = await repoInfo(root)
  if (info) return info.obstacle ?? whyOfSeveral(root)
  const inRepository = await projectTopOrNone(root).catch((error: unknown) => (isMissing(error) ? undefined : ''))
  if (inRepository === undefined) return 'Git не установлен'
  return inRepository
    ? 'папка сама — дополнительная рабочая копия репозитория (git worktree), или git её не отслеживает'
    : 'папка не под git'
}

/** New panes of the workspace get no copies: the user has switched them off, or there can be none. */
export const sharesFolder = async ({ root, parallel }: Pick<Workspace, 'root' | 'parallel'>): Promise<boolean> =>
  parallel === false || (await whyShared(root)) !== ''

export const hasBranch = async (repo: string, branch: string): Promise<boolean> => !!(await tipOf(repo, branch))

/** The commit at which git made the branch, as its journal tells. */
const madeAt = async (repo: string, branch: string) =>
  (await reflogOf(repo, `refs/heads/${branch}`)).find(({ said }) => said.startsWith('branch: Created from '))?.commit

/** Half a checkout must never pass for a copy: a release would commit its missing files as deleted. */
async function isWholeWorktree(repo: string, copy: string): Promise<boolean> {
  if (!existsSync(join(copy, '.git'))) return false
  const gitDir = await gitDirOf(copy).catch(() => '')
  if (!gitDir || !isInside(join(await commonDirOf(repo), 'worktrees'), gitDir)) return false
  let state = await checkoutState(copy)
  while (state === 'underway') {
    await pause(POLL_MS)
    state = await checkoutState(copy)
  }
  return state === 'whole' && existsSync(join(gitDir, 'index'))
}

/**
 * Makes git forget a copy whose folder is gone, with the worktrees that its agent has made in there: nobody could check out their
 * branches. Not `prune`: that also forgets the user's own moved worktrees.
 */
export async function forgetWorktree(repo: string, copy: string): Promise<void> {
  if (await entryAt(copy)) return
  for (const inside of await worktreesWithin(repo, copy)) await forgetWorktree(repo, inside)
  // Git names what it has of a copy after its folder.
  const known = namesIn(join(await commonDirOf(repo), 'worktrees'))
  if (!known.some((name) => name.startsWith(basename(copy)))) return
  await gitLineOrEmpty(repo, ['worktree', 'remove', '--force', '--force', '--', copy])
}

/** True when the branch is new: it begins at `start` then. */
async function checkOut(repo: string, copy: string, branch: string, start: string): Promise<boolean> {
  // What stands in the way may hold the user's files.
  if (await entryAt(copy)) await rmdir(copy).catch(() => rename(copy, `${copy}.broken-${Date.now()}`))
  const [known] = await Promise.all([hasBranch(repo, branch), forgetWorktree(repo, copy)])
  await addWorktree(repo, copy, known ? [copy, branch] : ['-b', branch, copy, start]).catch((error: unknown) => {
    const said = gitFailure(error)
    throw new Error(
      PATH_TOO_LONG.test(said)
        ? 'Путь к проекту слишком длинный для отдельной копии. Перенесите проект ближе к корню диска.'
        : `Не удалось сделать копию проекта: ${said.slice(0, 300)}`,
    )
  })
  return !known
}

/** Where the copy is to be. One of a project that was moved comes along, if the user has left it behind. */
async function placeOf(repo: string, paneId: string, former: FormerCopy | undefined) {
  if (!former) return { ...copyLocation(repo, paneId), links: [], base: undefined, hasMoved: false }
  const copy = join(worktreesDirOf(repo), basename(former.copy))
  const hasMoved = !(await entryAt(copy)) && (await entryAt(former.copy)) !== undefined
  if (hasMoved) {
    await moveEntry(former.copy, copy).catch((error: unknown) => {
      throw new Error(`работа окна осталась в ${former.copy}: ${gitFailure(error)}`)
    })
  }
  const links = former.links.map((link) => join(copy, relative(former.copy, link)))
  return { copy, branch: former.branch, links, base: former.base, hasMoved }
}

/** A pane that had a copy before goes on in it, or on its branch when the folder is gone. */
export function createPaneCopy(
  { repo, sub, obstacle }: RepoInfo,
  paneId: string,
  workspaceId: string,
  known?: FormerCopy,
): Promise<PaneCopy> {
  return withGitTurn(repo, async () => {
    const place = await placeOf(repo, paneId, known)
    const { copy, branch } = place
    const aside = (await isOfFormerHistory(repo, place)) ? `${copy}.before-${Date.now()}` : ''
    if (aside) await rename(copy, aside)
    const former = aside ? undefined : known
    await reattach(repo, place, place.hasMoved)
    const stands = await isWholeWorktree(repo, copy)
    await excludeServiceFiles(repo)
    // Before the checkout, which takes a while: the user may choose another branch meanwhile.
    const { branch: target, tip } = await chosenBranch(repo)
    const edits = stands || obstacle ? undefined : await firstEdits(repo)
    const isNew = !stands && (await checkOut(repo, copy, branch, tip))
    // Without them a copy is still better than none.
    const failure = edits && (await bringEdits({ repo, copy, branch }, edits).catch(gitFailure))
    const left = [
      ...(aside ? [{ path: 'прежняя работа этого окна', reason: `осталась в ${aside}` }] : []),
      ...(edits?.left ?? []),
      ...(failure ? [{ path: 'незакоммиченные правки', reason: failure.slice(0, 200) }] : []),
    ]
    // These are brought like all that git ignores.
    const hidden = left.filter(({ isPrivate }) => isPrivate).map(({ path }) => path)
    const begunWithout = sayLeftOut(left.filter(({ isPrivate }) => !isPrivate))
    // One that was made before the application ended has no record, and may have come from another branch.
    const base = isNew || former?.base ? tip : ((await madeAt(repo, branch)) ?? tip)
    const origin = target && { target, base }
    return {
      createdAt: Date.now(),
      ...(begunWithout && { begunWithout }),
      ...(hidden.length > 0 && { hidden }),
      ...origin,
      ...former,
      ...(isNew && origin),
      paneId,
      workspaceId,
      repo,
      copy,
      cwd: join(copy, sub),
      branch,
      links: aside ? [] : place.links,
    }
  })
}
