import { existsSync } from 'node:fs'
import { join } from 'node:path'
import {
  changedEntries,
  commitAsAuthor,
  commitAt,
  conflictedFiles,
  gitDirOf,
  gitLine,
  gitLineOrEmpty,
  gitList,
  headOf,
  moveTo,
  pastUntouched,
  remade,
  restoreUntouched,
  runAsAuthor,
  runGit,
  SAFE_WRITE,
  withoutFormerRecords,
} from '#main/base/git'
import { words } from '#shared/base'
import type { NewWork } from './new-work.ts'
import type { PaneCopy } from './pane-copy.ts'
import { entryAt } from './working-tree.ts'

const MERGE_MESSAGE = 'Выпущенное другими окнами — в копию'
/**
 * The user's settings must neither put loose edits into a stash nor take a conflict out of the index that git has resolved
 * as before: the merge fails all the same. Quiet, because git dies at its first word when the application has been killed
 * meanwhile.
 */
export const MERGE = [
  ...SAFE_WRITE,
  ...['merge.autoStash', 'rerere.autoUpdate', 'core.quotePath'].flatMap((setting) => ['-c', `${setting}=false`]),
  ...['merge', '--quiet'],
]
const COMPARE = words('-c diff.autoRefreshIndex=true diff --name-only --no-relative --ignore-submodules=all -z')
const REBASE = [
  ...SAFE_WRITE,
  ...['autoStash', 'autoSquash', 'updateRefs', 'rebaseMerges'].flatMap((setting) => ['-c', `rebase.${setting}=false`]),
  ...['rebase', '--quiet'],
]

/**
 * Of the files in conflict those that are still as their agent has them, while the other side has its own version: in Word's, say,
 * git marks no lines.
 */
export async function unmarkedAmong(copy: string, files: readonly string[]): Promise<string[]> {
  /** Git names each file in conflict, and once more where it differs from this side's version. */
  const differing = async (side: string) => {
    const names = await gitList(copy, [...COMPARE, side]).catch((): string[] => []) // the agent only hears less
    return new Set(names.filter((path, at) => names.indexOf(path) < at))
  }
  const [fromOwn, fromOther] = [await differing('--ours'), await differing('--theirs')]
  return files.filter((path) => !fromOwn.has(path) && fromOther.has(path))
}

interface Carrying {
  note: string
  /** Writes down what the copy's record says. */
  save(): Promise<void>
}

/** Beyond a sparse checkout git may write no file for a conflict, and an agent that adds all would delete it. */
async function showConflicts(copy: string, files: readonly string[]): Promise<void> {
  for (const file of files) {
    const entry = () => entryAt(join(copy, file))
    if (await entry()) continue
    const show = (side: string) =>
      runGit(copy, [...SAFE_WRITE, 'checkout', '--quiet', side, '--ignore-skip-worktree-bits', '--', file])
    // A link can't lead to both sides, and of a file that somebody has deleted there is only one.
    await show('--merge')
      .then(async () => (await entry())?.isSymbolicLink() && show('--ours'))
      .catch(() => show('--ours'))
      .catch(() => show('--theirs'))
      .catch(() => {}) // both have deleted it
  }
}

/** Answers the conflicted files. Rejects when the merge failed otherwise. */
async function merge(
  paneCopy: PaneCopy,
  commit: string,
  save: () => Promise<void>,
  ...options: string[]
): Promise<string[]> {
  const { copy } = paneCopy
  // Saved first: once the agent has resolved a conflict, this alone tells that the commit is none of his.
  paneCopy.base = commit
  await save()
  // Git refuses for these too. But it puts all that is loose aside before, and doesn't always get it back.
  const coming = new Set(await gitList(copy, ['diff', '--name-only', '--no-renames', '-z', `HEAD...${commit}`, '--']))
  const loose = (await changedEntries(copy, '--ignore-submodules=all')).map(({ path }) => path)
  const inTheWay = loose.filter((path) => coming.has(path))
  if (inTheWay.length > 0) throw new Error(`Слияние заменило бы незакоммиченные правки:\n\t${inTheWay.join('\n\t')}`)
  try {
    // The user's settings may forbid a merge commit.
    const step = () => runAsAuthor(copy, [...MERGE, '--no-edit', '--ff', ...options, commit])
    await withoutFormerRecords(copy, () => pastUntouched(copy, commit, step))
    return []
  } catch (error) {
    const files = await conflictedFiles(copy)
    if (files.length === 0) throw error
    await showConflicts(copy, files)
    return files
  }
}

export async function isRebasing(copy: string): Promise<boolean> {
  const gitDir = await gitDirOf(copy)
  return ['rebase-merge', 'rebase-apply'].some((name) => existsSync(join(gitDir, name)))
}

async function stopRebase({ copy, branch }: PaneCopy): Promise<void> {
  if (!(await isRebasing(copy))) return
  const abort = () => runGit(copy, ['rebase', '--abort'], { long: true })
  await abort().catch(async () => {
    // Where a commit didn't fit, git may have left some of its files, and then takes them for somebody's own.
    await runGit(copy, ['reset', '--quiet', '--hard', branch, '--'], { long: true })
    await abort()
  })
}

/** Takes back a rebase of ours that a crash cut off. */
export async function recover(paneCopy: PaneCopy): Promise<void> {
  if (paneCopy.isReplaying) await stopRebase(paneCopy)
  paneCopy.isReplaying = undefined
}

/** The commits one by one, as their author made them. False when one of them doesn't fit: then nothing has changed. */
export async function replay(
  paneCopy: PaneCopy,
  tip: string,
  since: string,
  save: () => Promise<void>,
): Promise<boolean> {
  const { copy } = paneCopy
  // The merges in a history are left out, and with them what was decided there.
  if (await gitLine(copy, ['rev-list', '--merges', '-n', '1', `${since}..HEAD`, '--'])) return false
  paneCopy.isReplaying = true
  await save()
  await restoreUntouched(copy)
  const fits = await runAsAuthor(copy, [...REBASE, '--onto', tip, since]).then(
    () => true,
    () => false,
  )
  await recover(paneCopy)
  await save()
  return fits
}

async function messageFor(copy: string, commits: readonly string[], note: string): Promise<string[]> {
  const own = await gitLine(copy, ['rev-list', '--no-walk', '--no-merges', ...commits, '--'])
  if (own && !own.includes('\n')) return ['-C', own]
  const subjects = await runGit(copy, ['log', '--no-walk=unsorted', '--no-merges', '--format=- %s', ...commits, '--'])
  return ['-m', note || 'Работа окна', '-m', subjects.trim()]
}

/**
 * For a branch without some of the history from which the copy comes: it was reset or rebased, or is another one. Brings
 * only the new work there, since a merge would bring that history back. A conflict is one of an ordinary merge.
 */
async function moveOnto(
  paneCopy: PaneCopy,
  tip: string,
  { commits, since }: NewWork,
  { note, save }: Carrying,
): Promise<string[]> {
  const { copy } = paneCopy
  if (commits.length === 0) {
    await moveTo(copy, tip)
    return []
  }
  if (await replay(paneCopy, tip, since, save)) return []
  if ((await commitAt(copy, since)).tree !== (await commitAt(copy, tip)).tree) {
    const state = await runAsAuthor(copy, ['commit-tree', `${tip}^{tree}`, '-p', since, '-m', MERGE_MESSAGE])
    const files = await merge(paneCopy, state.trim(), save)
    if (files.length > 0) return files
  }
  const message = await messageFor(copy, commits, note)
  // Killed after this step, the next release commits what is staged.
  await runGit(copy, ['reset', '--quiet', '--soft', tip])
  if (await gitLineOrEmpty(copy, ['diff', '--cached', '--name-only', '-z']))
    await commitAsAuthor(copy, ['commit', '--quiet', ...message])
  return []
}

/** `git svn dcommit` goes by the first parents: from a merge it would begin at the revision from which the copy comes. */
const sendsBySvn = async (copy: string): Promise<boolean> =>
  (await gitLineOrEmpty(copy, ['config', '--name-only', '--get-regexp', String.raw`^svn-remote\.`])) !== ''

/** Puts the copy's new work on top of the project's last commit. Answers the files in conflict, which stay in the copy. */
export async function carryOnto(paneCopy: PaneCopy, tip: string, work: NewWork, carrying: Carrying): Promise<string[]> {
  const { copy } = paneCopy
  if (work.since === tip && work.isStraight) return []
  const beyond = Number(await gitLine(copy, ['rev-list', '--count', `${tip}..HEAD`, '--']))
  if (beyond !== work.commits.length || (await sendsBySvn(copy))) return moveOnto(paneCopy, tip, work, carrying)
  if (!work.since && paneCopy.base) {
    throw new Error(
      'у твоей ветки нет общих коммитов с веткой проекта. Если ты изменил первый коммит проекта (git commit --amend), верни его под ' +
        `свою работу: git reset --soft ${paneCopy.base}`,
    )
  }
  return work.since === tip ? [] : merge(paneCopy, tip, carrying.save, '-m', MERGE_MESSAGE)
}

/**
 * Lets a merge at the end of the copy go on from the project's branch, and answers the copy's last commit: `git reset HEAD~1` and
 * `git revert -m 1` take back this release then and not what others have done beside it, and a build that compares with `HEAD^` sees
 * what is new. Git itself puts the copy's branch first, into which it has merged.
 */
export async function turnMerge({ copy, branch }: PaneCopy, tip: string): Promise<string> {
  const head = await headOf(copy)
  const { parents, tree } = await commitAt(copy, head)
  if (parents.length !== 2 || parents[1] !== tip) return head
  // The agent's own merge may be on a server already, or have a tag.
  const others = ['--not', `--exclude=${branch}`, '--branches', '--tags', '--remotes', '--']
  if (!(await gitLineOrEmpty(copy, ['rev-list', '-n', '1', head, ...others]))) return head
  try {
    const turned = await remade(copy, head, tree, parents.toReversed())
    await runGit(copy, ['update-ref', '-m', 'yelto: merge', 'HEAD', turned, head])
    return turned
  } catch {
    return head // only the agent's own shell can sign it, or he has committed more since
  }
}
