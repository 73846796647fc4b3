import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import {
  APART_FROM_MERGE,
  addWorktree,
  authorIn,
  bringSubmoduleCommits,
  changedSubmodules,
  checkOutMore,
  conflictedFiles,
  fillSubmodules,
  gitDirOf,
  gitFailure,
  gitLine,
  gitLineOrEmpty,
  HOW_TO_JOIN_MIGRATIONS,
  headOf,
  howToJoinDrizzle,
  howToJoinSubmodules,
  howToRestoreLetters,
  inShell,
  isGitLocked,
  isMade,
  isMerging,
  keepTakenOut,
  keepToFiles,
  looseEntries,
  lostLetters,
  overlookedIn,
  partedMigrations,
  recordedAt,
  reflogOf,
  removeOwnCopy,
  requireUnlockedBranch,
  requireUnused,
  runGit,
  runGitWithHooks,
  SAFE_WRITE,
  submoduleMerges,
  whenUnlocked,
  wholly,
  withGitTurn,
} from '#main/base/git'
import { yeltoPath } from '#main/base/platform'
import { moveBesideSame, moveBesideUnknown } from '#main/project/copies'
import { pathKey } from '#shared/platform'
import type { MergeCandidate, TaskWorkspace, TurnOrder } from '#shared/team/tasks'
import {
  beginningOf,
  editsIn,
  isTaskCopy,
  named,
  OtherBranchError,
  shortCopyName,
  standOf,
  targetOf,
  unsavedIn,
  verifyWorkspace,
} from './worktrees.ts'

const CANDIDATE_NAME = /^check-(?:[0-9a-f]{12}|[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})$/i

/** The files that stand in the way of a merge. */
const IN_THE_WAY = /(?:would be overwritten by merge|would lose untracked files in them):((?:\n\t.+)+)/g

export const isCandidatePath = (path: string): boolean => CANDIDATE_NAME.test(basename(path))

/** Keeps a candidate's commit reachable when its copy is gone. */
export const retainedRefOf = (candidate: string): string => `refs/yelto/retained-candidates/${basename(candidate)}`

/** In the candidate's own git folder: the data folder of the profile whose task it belongs to. */
const ownerNoteOf = async (candidate: string) => join(await gitDirOf(candidate), 'yelto-profile')

/** Such a profile may need it at any moment, and offers it for removal itself. The copies of a deleted one are anybody's. */
export async function isOfOtherProfile(candidate: string): Promise<boolean> {
  const read = async () => readFile(await ownerNoteOf(candidate), 'utf8')
  const owner = await read().catch(() => '') // of an earlier version, or the copy is gone
  return owner !== yeltoPath() && existsSync(owner)
}

/** For a key that the user's agent holds. One that has to ask for its passphrase would wait for ever. */
const SIGNING = { timeoutMs: 30_000 }

/** The user is in the midst of a merge of his own, in whatever files. */
const UNFINISHED = /You have not concluded your|you have unmerged files/i

class Conflict extends Error {
  constructor(readonly files: string[]) {
    super()
  }
}

/** A branch moved after the candidate was built: a new candidate can still succeed. */
export class MergeCandidateOutdatedError extends Error {}

/** Something that the agent can put right in its own copy. */
export class MendableError extends Error {
  constructor(
    message: string,
    readonly order: TurnOrder,
    /** for the journal, when the agent does it */
    readonly mended: string,
    /** The copy that holds a conflict, with the target branch's commit. */
    readonly candidate?: MergeCandidate,
  ) {
    super(message)
  }
}

function requireSaved(unsaved: readonly string[], head: string) {
  if (unsaved.length === 0) return
  const files = named(unsaved)
  // Not every agent that has committed nothing has forgotten it.
  const instruction = `В твоей копии остались незакоммиченные изменения: ${files}.
Если работа закончена, закоммить то, что относится к задаче (если git что-то из этого игнорирует, через git add -f; в подмодуле сначала в нём самом, потом его новый коммит здесь), лишнее удали и повтори свой последний ответ целиком: пользователь увидит в задаче только новый. Если ты ждёшь ответа пользователя, ничего не коммить и не решай за него, а повтори свой вопрос целиком.`
  throw new MendableError(
    `В копии задачи остались незакоммиченные изменения. Сохраните результат в её ветке и повторите проверку. Файлы: ${files}.`,
    { instruction, unsavedAt: head },
    'Агент закоммитит оставшиеся изменения',
  )
}

/** For an agent whose work was finished but for this. */
const ANSWER_AGAIN = 'Потом повтори свой последний ответ целиком: пользователь увидит в задаче только новый.'

/** No check notices it, and the merge would bring it to the user unasked. */
async function requireLetters(repo: string, begunAt: string, { baseCommit, sourceCommit }: MergeCandidate) {
  const since = (await gitLineOrEmpty(repo, ['merge-base', baseCommit, sourceCommit])) || begunAt
  const lost = await lostLetters(repo, since, sourceCommit)
  if (lost.length === 0) return
  const instruction = `В твоём результате вместо русских букв теперь «�». Файлы: ${named(lost)}.
${howToRestoreLetters(since)} ${ANSWER_AGAIN}`
  throw new MendableError(
    `Агент испортил русские буквы: вместо них теперь «�». Попросите его вернуть их и повторите проверку. Файлы: ${named(lost)}.`,
    { instruction },
    'Агент вернёт испорченные русские буквы',
  )
}

/** Many projects have the rule that each piece of work gets a branch with a name of its own. */
function onOtherBranch({ current, message }: OtherBranchError, { branch }: TaskWorkspace) {
  const place = current
    ? `В твоей копии выбрана ветка ${current}`
    : 'В твоей копии не выбрана ветка (detached HEAD; начатый git rebase сначала закончи)'
  const instruction = `${place}, а результат задачи берётся только из ветки ${branch}.
Собери в ней всю свою работу и оставь её выбранной. Если работа сделана здесь, достаточно git checkout -B ${branch}.
Чужие коммиты (например, из pull request, который ты смотрел) туда не бери, если пользователь не просил их влить: тогда просто вернись, git checkout ${branch}. ${ANSWER_AGAIN}`
  return new MendableError(message, { instruction }, 'Агент вернёт работу в ветку задачи')
}

/** How the agent gets the target branch's commits. `since`: see `takenBack`. */
const howToTakeIn = (branch: string, since?: string) =>
  since
    ? `Её историю переписали, поэтому не вливай её, а перенеси на неё только свои коммиты (git rebase --onto ${inShell(branch)} ${since})`
    : `Влей её в свою ветку (git merge ${inShell(branch)})`

/**
 * For an agent whose check has failed. Where others have renamed what its work uses, or have added a package, the same command
 * passes in its copy. Empty when that has all commits of the target branch. `before`: the task's earlier copies.
 */
export async function howToCatchUp(
  copy: TaskWorkspace,
  candidate: MergeCandidate,
  before: readonly TaskWorkspace[] = [],
): Promise<Pick<TurnOrder, 'instruction' | 'merges'>> {
  const { baseCommit, sourceCommit, targetBranch } = candidate
  const since = await takenBack(copy, candidate, before)
  const hasNews = await gitLine(copy.root, ['rev-list', '-n', '1', baseCommit, `^${sourceCommit}`, '--'])
  if (!since && !hasNews) return { instruction: '' }
  const branch = inShell(targetBranch)
  const difference = hasNews
    ? `Её новых коммитов (git log HEAD..${branch}) в твоей копии нет`
    : `Из неё убрали коммиты, которые в твоей копии остались (git log ${branch}..${since})`
  const instruction = ` Пока ты работал, ветка ${targetBranch} изменилась. ${difference}, и там та же команда может пройти. Если провал из-за них, не подгоняй код вслепую. ${howToTakeIn(targetBranch, since)}, установи пакеты, которых теперь не хватает, исправь ошибки и закоммить.`
  return { instruction, merges: since ? undefined : targetBranch }
}

/** Git merges them, checks without a database pass, and then the server with the new version doesn't start. */
async function requireJoinedMigrations(repo: string, { baseCommit, sourceCommit, targetBranch }: MergeCandidate) {
  const folders = await partedMigrations(repo, sourceCommit, baseCommit)
  if (folders.length === 0) return
  const instruction = `Пока ты работал, в ветку ${targetBranch} тоже добавили миграции: ${named(folders)}. Если они продолжают ту же, что и твои, или их номера не меньше твоих, обновление базы остановится с ошибкой или пропустит твои.
${howToTakeIn(targetBranch)}, объедини миграции (${HOW_TO_JOIN_MIGRATIONS}), проверь результат и закоммить. ${ANSWER_AGAIN}`
  throw new MendableError(
    `Миграции добавили и в задаче, и в ветке ${targetBranch}: ${named(folders)}. Вместе они могут остановить обновление базы. Попросите агента влить эту ветку и объединить их, затем повторите проверку.`,
    { instruction, merges: targetBranch, onto: baseCommit },
    'Агент объединит миграции',
  )
}

/** `since`: see `takenBack`. */
const conflictOf = async (copy: string, candidate: MergeCandidate, files: readonly string[], since?: string) => {
  const { targetBranch: branch, worktree } = candidate
  const end = since ? 'и проверь результат' : `и закоммить слияние. Потом проверь результат, а ${APART_FROM_MERGE}`
  const special = [howToJoinDrizzle(files), await howToJoinSubmodules(copy, files, candidate.baseCommit)]
  const instruction = `Пока ты работал, ветка ${branch} изменилась в тех же местах, и твой результат с ней не сливается. Файлы: ${named(files)}.
${howToTakeIn(branch, since)}, разреши конфликты (сохрани и чужие правки, и свои) ${end}. ${[...special, ANSWER_AGAIN].filter(Boolean).join(' ')}`
  return new MendableError(
    `Не удалось собрать кандидат слияния. Конфликт сохранён в ${worktree}. ${named(files)}`,
    { instruction, merges: since ? undefined : branch, onto: candidate.baseCommit },
    'Агент разрешит конфликт',
    candidate,
  )
}

/** The files that git would not let a merge replace. It may name one twice. */
function filesInTheWay(error: unknown): string[] {
  const lists = [...gitFailure(error).matchAll(IN_THE_WAY)].map(([, list = '']) => list.split('\n\t').slice(1))
  return [...new Set(lists.flat())]
}

const failureOf = (step: Promise<unknown>): Promise<unknown> =>
  step.then(
    () => undefined,
    (error: unknown) => error,
  )

/**
 * Merges into a fresh checkout. The project's hooks are for commits that people make. `isSigned`: the user wants signatures;
 * the answer is why there is none.
 */
async function mergeInto(
  copy: string,
  commit: string,
  { identity, isSigned }: Awaited<ReturnType<typeof authorIn>>,
): Promise<string | undefined> {
  // A conflict that git has resolved as before fails the merge all the same, and must stay in the index.
  const own = ['core.hooksPath=/dev/null', 'merge.autoStash=false', 'rerere.autoUpdate=false']
  const settings = [...SAFE_WRITE, ...identity, ...own.flatMap((setting) => ['-c', setting])]
  const how = ['--no-ff', '--no-edit', '--no-verify-signatures', ...(isSigned ? ['--no-commit'] : [])]
  const merge = () => failureOf(runGit(copy, [...settings, 'merge', ...how, commit], { long: true }))
  let failure = await merge()
  const written = failure ? filesInTheWay(failure) : []
  if (written.length > 0) {
    // Git takes some files for changed as soon as it has written them.
    for (const file of written) await rm(join(copy, file))
    failure = await merge()
  }
  let files = failure ? await conflictedFiles(copy) : []
  if (files.some((file) => !existsSync(join(copy, file))) && (await checkOutMore(copy, files))) {
    // Beyond a sparse checkout git had written the conflict into no file.
    await runGit(copy, [...SAFE_WRITE, 'merge', '--abort'], { long: true })
    failure = await merge()
    files = await conflictedFiles(copy)
  }
  if (failure) throw files.length > 0 ? new Conflict(files) : failure
  const isOpen = isSigned && (await isMerging(copy))
  if (!isOpen) return undefined
  const conclude = [...settings, 'commit', '-q', '--no-edit']
  const unsigned = await failureOf(runGit(copy, conclude, SIGNING))
  if (!unsigned) return undefined
  // Whoever would have to type the key's passphrase may be asleep.
  await runGit(copy, [...conclude, '--no-gpg-sign'], { long: true })
  return gitFailure(unsigned)
}

/**
 * The last commit of the target branch in the task's work, if that branch was amended, rebased or reset since, and the task
 * hasn't followed. It may have begun there, or its agent has merged the branch or rebased onto it. `before`: the task's
 * earlier copies.
 */
export async function takenBack(
  workspace: TaskWorkspace,
  {
    baseCommit: base,
    sourceCommit: source,
    targetBranch,
  }: Pick<MergeCandidate, 'baseCommit' | 'sourceCommit' | 'targetBranch'>,
  before: readonly TaskWorkspace[] = [],
): Promise<string | undefined> {
  const { root } = workspace
  const copies = [...before, workspace]
  const begunAt = await beginningOf(copies)
  const list = async (...range: string[]) =>
    (await gitLine(root, ['rev-list', '--topo-order', ...range, '--'])).split('\n')
  const [missing] = await list('-n', '1', base, `^${source}`)
  // Who only resets the branch leaves it at a commit that the task has by what was taken back.
  const lost = await list(...(missing ? [] : ['--ancestry-path']), source, `^${base}`)
  const logOf = (branch: string) => reflogOf(root, `refs/heads/${branch}`)
  // The log of a copy's `HEAD` goes with the copy, and only that one has each commit of a rebase.
  const logs = await Promise.all(copies.flatMap(({ branch, worktree }) => [logOf(branch), reflogOf(worktree, 'HEAD')]))
  const own = logs.flat().filter(isMade)
  // What the user had taken back before the task, its agent has merged because he was told to.
  const start = logs[0]?.at(-1)?.at ?? 0
  const stood = (await logOf(targetBranch)).filter(({ at }) => at >= start)
  const places = new Set([begunAt, ...stood.map(({ commit }) => commit)])
  for (const place of lost.filter((commit) => places.has(commit))) {
    // With the agent's own work in it, as after a merge by hand, that would be left out too.
    const part = await list(place, `^${begunAt}`)
    if (!own.some(({ commit }) => part.includes(commit))) return place
  }
  return undefined
}

/**
 * The task's work as one commit on the target branch. For a branch that was amended, rebased or reset: a merge
 * would bring back what was taken out of it. `since`: see `takenBack`.
 */
async function onlyOwnWork(
  copy: string,
  { baseCommit: base, sourceCommit: source }: MergeCandidate,
  since: string,
  identity: readonly string[],
): Promise<string> {
  // The agent has committed nothing.
  if (source === since) return base
  const commit = (tree: string, parent: string, ...message: string[]) =>
    gitLine(copy, [
      ...identity,
      'commit-tree',
      `${tree}^{tree}`,
      '-p',
      parent,
      ...message.flatMap((part) => ['-m', part]),
    ])
  // As if the branch had gone on from there: so git compares both with that commit.
  await runGit(copy, ['reset', '-q', '--soft', await commit(base, since, '-')])
  await mergeInto(copy, source, { identity: [...identity, '-c', 'commit.gpgSign=false'], isSigned: false })
  const log = ['log', '--no-show-signature', '--no-merges', '--reverse', '--format=%s', source, `^${since}`, `^${base}`]
  const [first = '-', ...others] = (await runGit(copy, [...log, '--'])).split('\n').filter(Boolean)
  const own = await commit('HEAD', base, first, ...(others.length > 0 ? [others.join('\n')] : []))
  await runGit(copy, [...SAFE_WRITE, 'reset', '-q', '--hard', base], { long: true })
  return own
}

/** A merge also changes no file when the user has brought the work over by hand. That is a result all the same. */
async function isEmptyMerge(copy: string, { baseCommit, sourceCommit }: MergeCandidate, checkpoint: string) {
  const trees = ['HEAD', baseCommit, sourceCommit, checkpoint].map((commit) => `${commit}^{tree}`)
  const [merged, before, result, begun] = (await runGit(copy, ['rev-parse', ...trees])).split('\n')
  return merged === before && result === begun
}

/** A copy at the head of the target branch with the task merged in. `before`: the task's earlier copies. */
export const prepareMergeCandidate = (
  workspace: TaskWorkspace,
  before: readonly TaskWorkspace[] = [],
): Promise<MergeCandidate> =>
  withGitTurn(workspace.root, async (repo) => {
    const { worktree: copy } = workspace
    const begunAt = await beginningOf([...before, workspace])
    await keepToFiles(copy, workspace.branch)
    const targetBranch = await targetOf(workspace)
    const unsaved = unsavedIn(workspace)
    const author = authorIn(repo)
    const [verified] = await Promise.allSettled([verifyWorkspace(workspace), unsaved])
    if (verified.status === 'rejected') {
      const { reason } = verified
      throw reason instanceof OtherBranchError ? onOtherBranch(reason, workspace) : reason
    }
    const { project, copy: task } = verified.value
    requireSaved(await unsaved, task.head)
    const target = `refs/heads/${targetBranch}`
    const baseCommit =
      project.ref === target ? project.head : await gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', target])
    if (!baseCommit) {
      throw new Error(
        `Ветки ${targetBranch}, для которой начата задача, больше нет. Верните её или перенесите коммиты задачи в другую: git cherry-pick ${begunAt.slice(0, 10)}..${workspace.branch}`,
      )
    }
    const sourceCommit = task.head
    const worktree = join(dirname(copy), `check-${shortCopyName(randomUUID())}`)
    const candidate = { worktree, commit: baseCommit, sourceCommit, baseCommit, targetBranch }
    await requireLetters(repo, begunAt, candidate)
    const since = await takenBack(workspace, candidate, before)
    // For its agent, who may be asked to merge.
    await bringSubmoduleCommits({ from: repo, to: copy, after: baseCommit })
    if (!since) await requireJoinedMigrations(repo, candidate)
    await addWorktree(repo, worktree, ['--detach', worktree, baseCommit])
    try {
      await writeFile(await ownerNoteOf(worktree), yeltoPath())
      const { identity, isSigned } = await author
      await bringSubmoduleCommits({ from: copy, to: worktree, after: sourceCommit })
      const work = since ? await onlyOwnWork(worktree, candidate, since, identity) : sourceCommit
      const unsigned = await mergeInto(worktree, work, { identity, isSigned })
      // The task may have moved a submodule, and so may somebody in the project.
      for (const from of [copy, repo]) await fillSubmodules({ from, to: worktree, before: baseCommit })
      const isEmpty = await isEmptyMerge(worktree, candidate, workspace.checkpoint)
      return { ...candidate, commit: await headOf(worktree), isEmpty, ...(unsigned && { unsigned }) }
    } catch (error) {
      if (error instanceof Conflict) {
        // The agent meets the same conflict in its copy, and would take a file that is not there for a deleted one.
        await checkOutMore(copy, error.files).catch((failure) => console.warn('[tasks] sparse checkout:', failure))
        throw await conflictOf(copy, candidate, error.files, since)
      }
      await removeOwnCopy(repo, worktree, true).catch(() => {})
      throw new Error(`Не удалось собрать кандидат слияния. ${gitFailure(error).slice(0, 300)}`)
    }
  })

/** The user has worked on the conflict in the copy to which he was sent. */
async function hasWork({ worktree, commit }: MergeCandidate): Promise<boolean> {
  if (!(await isMerging(worktree))) return (await headOf(worktree)) !== commit
  // By this name git keeps what it wrote when it stopped at the conflict. Before 2.34 it didn't, and there may be work.
  return gitLine(worktree, ['diff', '--name-only', 'AUTO_MERGE', '--']).then(Boolean, () => true)
}

/**
 * Removes the copy; its commit stays under a ref. A path that can't be a candidate of the task is left alone, and so is one
 * with work in it: the clean-up of copies names that before it goes.
 */
export async function discardMergeCandidate(workspace: TaskWorkspace, candidate: MergeCandidate) {
  const { worktree, commit } = candidate
  const besideTask = pathKey(dirname(worktree)) === pathKey(dirname(workspace.worktree))
  if (!isCandidatePath(worktree) || !besideTask) return
  await withGitTurn(workspace.root, async (repo) => {
    if (await hasWork(candidate)) return
    // The user was sent there. In any other copy at most a server is at work that the checks have left.
    if (await isMerging(worktree)) await requireUnused(worktree)
    await runGit(repo, ['update-ref', retainedRefOf(worktree), commit])
    await removeOwnCopy(repo, worktree, true)
  })
}

/**
 * Files in the way of a merge that somebody has made. Nobody has those that git takes for changed as soon as it has written
 * them, and, in a task's copy, what its set-up has added.
 */
async function workAmong(project: string, files: readonly string[], edits: readonly string[]): Promise<string[]> {
  const { ref } = await standOf(project)
  const kinds = isTaskCopy(project, ref) ? [' M', '??'] : [' M']
  const entries = await looseEntries(project, '--ignore-submodules=all')
  const left = new Set(entries.filter(({ letters }) => kinds.includes(letters)).map(({ path }) => path))
  return files.filter((file) => !left.has(file) || edits.includes(file))
}

/** Merges where git has refused to, if nobody's work is in the way. */
async function mergePast(project: string, failure: unknown, merge: () => Promise<void>): Promise<void> {
  if (isGitLocked(failure)) throw failure
  const files = filesInTheWay(failure)
  const edits = await editsIn(project)
  const edited = UNFINISHED.test(gitFailure(failure)) ? edits : files.filter((file) => edits.includes(file))
  if (edited.length > 0) {
    throw new Error(
      `В исходном проекте есть незакоммиченные изменения. Автослияние остановлено; ваши файлы не изменены. Папка ${project}: ${named(edited)}.`,
    )
  }
  if (files.length === 0) throw failure
  const own = await workAmong(project, files, edits)
  const overlooked = own.length > 0 ? new Set(await overlookedIn(project)) : undefined
  const hidden = own.filter((file) => overlooked?.has(file))
  if (hidden.length > 0) {
    throw new Error(
      `Слияние заменило бы ваши правки, которые скрывает Git: ${named(hidden)}. Они не изменены: покажите их (git update-index --no-skip-worktree или --no-assume-unchanged), уберите в git stash и повторите проверку.`,
    )
  }
  if (own.length > 0) {
    throw new Error(
      `Слияние заменило бы ваши файлы, которых нет в Git: ${named(own)}. Они не изменены: уберите их из проекта или из ветки задачи и повторите проверку.`,
    )
  }
  const aside = await mkdtemp(join(project, '.yelto-aside-'))
  const moved: string[] = []
  const move = async (file: string, from: string, to: string) => {
    await mkdir(dirname(join(to, file)), { recursive: true })
    await rename(join(from, file), join(to, file))
  }
  try {
    for (const file of files) {
      await move(file, project, aside)
      moved.push(file)
    }
    await merge()
  } catch (error) {
    // The folder stays if one of them can't go back: nobody else has its files.
    for (const file of moved) await move(file, aside, project)
    await rm(aside, { recursive: true, force: true })
    throw error
  }
  // The merge stands, whatever holds the folder.
  await rm(aside, { recursive: true, force: true }).catch((error) => console.warn('[tasks] left behind:', error))
}

/** Git itself leaves the user's edits alone: those beside the merge stay as they are, and it stops at all others. */
async function fastForward(project: string, commit: string): Promise<void> {
  // By itself git replaces ignored files without a word, and nobody else has them. It dies at its first word, halfway,
  // when the application has been killed meanwhile.
  const how = ['-c', 'merge.autoStash=false', 'merge', '--quiet', '--ff-only', '--no-squash', '--no-overwrite-ignore']
  const merge = () => wholly(project, commit, () => runGitWithHooks(project, [...how, commit]))
  const past = (failure: unknown) => mergePast(project, failure, merge)
  await merge().catch((failure: unknown) => {
    const files = filesInTheWay(failure)
    if (files.length === 0) return past(failure)
    return moveBesideSame(project, commit, files, () => merge().catch(past))
  })
}

function requireTarget(
  { ref, head }: Awaited<ReturnType<typeof standOf>>,
  { targetBranch, baseCommit, commit }: MergeCandidate,
): void {
  if (ref !== `refs/heads/${targetBranch}`) {
    // As one commit: of several, git stops at the first merge.
    const way = ` Если её заменила выбранная, перенесите работу сюда: git cherry-pick -m 1 ${commit.slice(0, 10)}`
    throw new Error(
      'Выбрана другая целевая ветка. Вернитесь в исходную ветку перед приёмкой. ' +
        `Задача начата для ветки ${targetBranch}.${commit === baseCommit ? '' : way}`,
    )
  }
  if (head !== baseCommit) {
    throw new MergeCandidateOutdatedError('Целевая ветка изменилась. Требуется новый кандидат и повторная проверка.')
  }
}

interface Accepted {
  commit: string
  /** those of the user's that stay with his records, though the commit has others */
  databases: string[]
  /** the commands by which he takes over the result in submodules that stay as he has them */
  merges: string[]
}

/** Moves the project's branch to exactly the commit that was checked, and only when nothing has moved since. */
export const acceptMergeCandidate = (workspace: TaskWorkspace, candidate: MergeCandidate): Promise<Accepted> =>
  whenUnlocked(() => accept(workspace, candidate))

const accept = (workspace: TaskWorkspace, candidate: MergeCandidate): Promise<Accepted> =>
  withGitTurn(workspace.root, async (project) => {
    // Before the candidate, whose repository may be gone too: this says what has happened.
    const { project: target, copy: task } = await verifyWorkspace(workspace)
    const built = await standOf(candidate.worktree)
    if ((await targetOf({ ...workspace, ...candidate })) !== candidate.targetBranch) {
      throw new MergeCandidateOutdatedError('Целевую ветку переименовали. Требуется новый кандидат.')
    }
    requireTarget(target, candidate)
    if (task.head !== candidate.sourceCommit) {
      throw new MergeCandidateOutdatedError('Результат задачи изменился. Требуется повторная проверка.')
    }
    if (built.head !== candidate.commit) throw new Error('Проверенный кандидат изменился')
    const [later, byCheck] = await Promise.all([unsavedIn(workspace), editsIn(candidate.worktree)])
    if (later.length > 0) throw new Error(`Копия задачи изменилась после проверки: ${named(later)}.`)
    if (byCheck.length > 0) {
      throw new Error(`Проверка изменила файлы кандидата. Автослияние остановлено. Файлы: ${named(byCheck)}.`)
    }

    // Git moves whatever branch is chosen, and to look at both copies takes a while in a large project.
    requireTarget(await standOf(project), candidate)
    await requireUnlockedBranch(project)
    const { commit } = candidate
    const databases = await keepTakenOut(project, { commit, origin: workspace.worktree }, () =>
      moveBesideUnknown({ repo: project, copy: workspace.worktree }, commit, () => fastForward(project, commit)),
    )
    // The merge stands whether or not the submodules follow it; git shows which don't.
    await fillSubmodules({ from: workspace.worktree, to: project, before: target.head }).catch((error) =>
      console.warn('[tasks] submodules:', error),
    )
    // The user may have committed on top of it already.
    const isThere = (await recordedAt(project, target.ref)) === commit
    if (!isThere && (await gitLine(project, ['rev-list', '-n', '1', commit, `^${target.ref}`, '--']))) {
      throw new Error('Неизвестный результат интеграции. Проверьте HEAD перед повтором.')
    }
    // Git looks into none of them where one is broken.
    const changed = await changedSubmodules(project, '--ignore-submodules=dirty').catch(() => [])
    return { commit, databases, merges: await submoduleMerges(project, changed, commit, target.head) }
  })
