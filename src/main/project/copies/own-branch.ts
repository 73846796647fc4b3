// Agents check out branches in their copies: a new one for a pull request, or one of the user's. What the application does in
// a copy it does on the copy's own branch.
import { readFileSync, statSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import {
  branchOf,
  changedEntries,
  chosenBranch,
  fillSubmodules,
  headOf,
  inShell,
  isLeftBehind,
  keepRules,
  keepToFiles,
  reflogOf,
  runGit,
  tipOf,
} from '#main/base/git'
import { platform } from '#shared/platform'
import { givenFiles, isOn, newFor, takeUp } from './edits.ts'
import { instructOfBranch } from './instructions.ts'
import { hasMore, isOnlyFound, newWork, takenOut } from './new-work.ts'
import type { PaneCopy } from './pane-copy.ts'
import { bringRules } from './project-changes.ts'
import { releasableWork } from './removal.ts'
import { noteFollowed } from './rewind.ts'

/**
 * The commits at which the agent has chosen a branch, or what the copy stands on now, the latest first: he may have come back
 * to it.
 */
async function entriesOf(copy: string, branch?: string): Promise<string[]> {
  const moves = (await reflogOf(copy, 'HEAD')).filter(({ said }) => said.startsWith('checkout: moving '))
  const placeIn = (said: string) => said.slice(said.lastIndexOf(' ') + 1)
  const place = branch ?? placeIn(moves[0]?.said ?? '')
  return moves.filter(({ said }) => placeIn(said) === place).map(({ commit }) => commit)
}

/** The branch from which the agent has come back last, if he has worked there and the project lacks it, as a pull request. */
export async function unreleasedBeside(paneCopy: PaneCopy): Promise<string> {
  const { copy, branch } = paneCopy
  for (const { said } of await reflogOf(copy, 'HEAD')) {
    const [, left = ''] = /^checkout: moving from (?![0-9a-f]{40,64} )(\S+) to /.exec(said) ?? []
    const tip = left && left !== branch && (await tipOf(copy, left))
    if (!tip) continue
    const isNew = async (commit: string) => (await newWork(paneCopy, commit, 'inTarget')).commits.length > 0
    // What is begun on another branch, such as a fix for an older version, is for that one.
    const begunAt = (await entriesOf(copy, left)).at(-1) ?? ''
    const isForOther = (await isOnlyFound(copy, begunAt)) && (await isNew(begunAt))
    return !isForOther && (await isNew(tip)) ? left : ''
  }
  return ''
}

/** Lets the copy's own branch stand where the one does that the agent has checked out, which stays as he left it. */
async function takeOver({ copy, branch }: PaneCopy): Promise<void> {
  const own = `refs/heads/${branch}`
  await runGit(copy, ['update-ref', own, await headOf(copy)])
  await runGit(copy, ['symbolic-ref', 'HEAD', own])
}

/** The copy has new work beside the commits of a pull request. */
async function isBesideRequest(paneCopy: PaneCopy): Promise<boolean> {
  const [all, unsent] = [await newWork(paneCopy, undefined, 'inTarget'), await releasableWork(paneCopy, true)]
  return unsent.commits < all.commits.length && unsent.files + unsent.commits > 0
}

/**
 * Lets the copy's own branch take over what the agent has made on another one, whose name is answered. That one stays as he
 * left it. Rejects when something would come along that he hasn't made or that is under review, or be left behind.
 */
export async function returnToOwnBranch(paneCopy: PaneCopy): Promise<string> {
  const { copy, branch } = paneCopy
  const current = await branchOf(copy)
  if (current === branch) return ''
  // He may have renamed his own.
  const [head, [entered], own] = await Promise.all([headOf(copy), entriesOf(copy), tipOf(copy, branch)])
  const place = current ? `выбрана ветка ${current}` : 'не выбрана ветка (detached HEAD)'
  const way = `Вернись на ветку копии (git switch ${branch}) и перенеси в неё то, что просили выпустить: всё сразу через git merge ${inShell(current || head)}, отдельные коммиты через git cherry-pick.`
  const leavesWork = own !== '' && (await hasMore(paneCopy, own, head))
  const takesRequest = own !== '' && !leavesWork && (await isBesideRequest(paneCopy))
  if (takesRequest || (entered && (await hasMore(paneCopy, entered, own)))) {
    throw new Error(
      `В твоей копии ${place}, и там есть другие коммиты, которых нет в основной папке (например, из pull request): выпуск унёс бы и их. ${way}` +
        (current
          ? ` Если работа нужна в самой ${current}, выпуск не нужен: закоммить её там и скажи об этом пользователю.`
          : ''),
    )
  }
  if (leavesWork) {
    throw new Error(`В твоей копии ${place}, а на ветке копии осталась невыпущенная работа. ${way}`)
  }
  await takeOver(paneCopy)
  return current
}

/**
 * Such as in a submodule, or in a file that has a key now: no release takes them, but git may refuse to move past them. Then the
 * copy would have half of what is new. What is built in a submodule is no edit.
 */
async function hasEditsInTheWay(paneCopy: PaneCopy): Promise<boolean> {
  const { copy } = paneCopy
  const entries = await changedEntries(copy, '--ignore-submodules=untracked')
  const edits = entries.filter(({ letters }) => letters !== '??')
  const given = new Set((await givenFiles(paneCopy, edits)).map(({ path }) => path))
  for (const { path } of edits) if (!given.has(path) && !(await isLeftBehind(copy, path))) return true
  return false
}

/**
 * What the user has committed, pulled, checked out or written since is what he talks about now: a copy without work of its
 * own follows the main folder. It waits for a training or the like, which would go on with half of the new code. `save` writes
 * down what its record says.
 */
export async function followProject(paneCopy: PaneCopy, save: () => Promise<void>): Promise<void> {
  const { repo, copy, cwd, branch, target, base, lastRelease } = paneCopy
  await keepToFiles(copy, branch)
  const [{ branch: current, tip }, own, stood] = await Promise.all([chosenBranch(repo), branchOf(copy), headOf(copy)])
  if (!current || !tip || !own) return
  // Another one with nothing new is only begun, or looked at. With commits of its own it was a pull request, merged by now.
  if (own !== branch && (stood === (await entriesOf(copy)).at(-1) || (await isOnlyFound(copy, stood)))) return
  const { files, commits, loose } = await releasableWork(paneCopy)
  if (files + commits > 0 || (loose && (await hasEditsInTheWay(paneCopy)))) return bringRules(paneCopy)
  const edits = await newFor(paneCopy, tip)
  if (edits && (await platform.computingIn?.(copy))?.length) return
  // Once the copy has followed, nothing tells what the branch has lost. The work of other panes is no concern of its agent.
  const mayHaveLost =
    target === current && base !== tip && lastRelease && !(await isOn(repo, current, lastRelease.commit))
  const hasLost = mayHaveLost && (await takenOut(paneCopy, { branch: current, tip }, stood)).length > 0
  // The agent is at work by now, and may have committed or gone to another branch.
  const isAsSeen = (await branchOf(copy)) === own && (await headOf(copy)) === stood
  if (!isAsSeen) return
  // The project has the commits of both branches, if only under other names.
  if (own !== branch) await takeOver(paneCopy)
  const dropReplacedRules = await keepRules(copy, base ?? tip, { branch: current, tip })
  if (target !== current || base !== tip) {
    // First: wherever this is cut off, nothing that the copy has or gets from the project must count as the agent's work.
    const lostFrom = paneCopy.lostFrom ?? (hasLost ? stood : undefined)
    Object.assign(paneCopy, { target: current, base: tip, cameFrom: stood, ...(lostFrom && { lostFrom }) })
    await save()
  }
  if (edits) {
    noteFollowed(paneCopy, stood, await takeUp(paneCopy, tip, stood, edits))
    await save()
  }
  await dropReplacedRules()
  // The agent's program runs there, and the branch may lack the folder.
  await mkdir(cwd, { recursive: true })
  await fillSubmodules({ from: repo, to: copy, before: stood })
}

/** Read at once, without git: the hook that tells of a prompt ends with our answer. Empty where no branch is chosen. */
function chosenNow(repo: string): string {
  const textOf = (file: string) => (statSync(file).isFile() ? readFileSync(file, 'utf8') : '')
  try {
    const [, folder = '.git'] = /^gitdir: (.+)/.exec(textOf(join(repo, '.git'))) ?? []
    // Git's newest format has no name there, but one that no branch can have.
    return /^ref: refs\/heads\/([^.].*)/.exec(textOf(join(resolve(repo, folder), 'HEAD')))?.[1] ?? ''
  } catch {
    return ''
  }
}

/**
 * The agent hears with the user's message that its copy goes to another branch. Otherwise it would take what it has released
 * on the last one for lost, and write it anew there.
 */
export function tellOfBranch(paneCopy: PaneCopy): void {
  const chosen = chosenNow(paneCopy.repo)
  if (!chosen || chosen === paneCopy.lastChosen) return
  paneCopy.lastChosen = chosen
  instructOfBranch(paneCopy, chosen)
}
