import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import {
  addWorktree,
  branchOf,
  changedEntries,
  changedSubmodules,
  checkoutState,
  chosenBranch,
  committable,
  commonDirOf,
  fillSubmodules,
  gitLine,
  gitLineOrEmpty,
  headOf,
  idleSubmodules,
  isOutputFolder,
  keepToFiles,
  type LeftOut,
  lastCommitOf,
  listWorktrees,
  moveTo,
  obstacleTo,
  prefixOf,
  runGit,
  SAFE_WRITE,
  tipOf,
  topLevelOrNone,
  wasRenamed,
  withGitTurn,
  worktreesDirOf,
} from '#main/base/git'
import { hiddenWork, hidePrivateIn, ignoredWork, misnamedWork } from '#main/project/copies'
import { cut, messageOf } from '#shared/base'
import { pathKey } from '#shared/platform'
import { isTaskWorktree } from '#shared/project/git'
import { isSecretFile } from '#shared/secrets'
import type { TaskRecord, TaskWorkspace } from '#shared/team/tasks'
import { changedPrivate } from './workspace/private-files.ts'

const COPY_ID = /^[0-9a-f-]{36}$/i
const TOO_LONG = /GIT_DIR'? too big|File ?name too long/i

export const NO_PROJECT = 'Нужен Git-проект с первым коммитом и выбранной веткой. Исходные файлы не изменены.'

/** Short, since a project's own deep paths follow it. */
export const shortCopyName = (id: string): string => id.replaceAll('-', '').slice(0, 12).toLowerCase()

const MOST_NAMED = 400

/** A few paths, as a list in a message. */
export const named = (paths: readonly string[]): string => cut(paths.join(', '), MOST_NAMED)

const ofLastCommit = ['--untracked-files=no', '--ignore-submodules=all']

/** Empty for a detached HEAD. */
const shortRef = (ref: string) => (ref.startsWith('refs/heads/') ? ref.slice('refs/heads/'.length) : '')

/** The folder is a copy into which a team merges, and no project of the user's. */
export const isTaskCopy = (folder: string, ref: string): boolean => isTaskWorktree(folder, shortRef(ref))

/** The committed files with edits of somebody's own. A submodule's own state is none. */
export const editsIn = async (checkout: string): Promise<string[]> =>
  (await changedEntries(checkout, ...ofLastCommit)).map(({ path }) => path)

/** The same inside of its submodules: no `git add` of the project takes them. */
export async function editsInSubmodules(checkout: string): Promise<string[]> {
  const files: string[] = []
  // Git looks into none of them where one is broken.
  for (const path of await changedSubmodules(checkout, '--ignore-submodules=untracked').catch(() => [])) {
    const submodule = join(checkout, path)
    const edits = [...(await editsIn(submodule)), ...(await editsInSubmodules(submodule))]
    files.push(...edits.map((file) => `${path}/${file}`))
  }
  return files
}

/** Files of a task's copy that its branch lacks. `heldBack`: nobody should commit them unasked, such as large ones and keys. */
async function uncommittedIn({ root, worktree, leftBySetup = [] }: TaskWorkspace) {
  const { paths, left } = await committable(worktree)
  // Whoever committed these would take the project's update of them back.
  const idle = new Set(await idleSubmodules(worktree))
  const misnamed = await misnamedWork({ repo: root, copy: worktree })
  const isOwn = (path: string) =>
    !idle.has(path) && !leftBySetup.some((entry) => path === entry || (entry.endsWith('/') && path.startsWith(entry)))
  return {
    unsaved: [...[...paths, ...(await editsInSubmodules(worktree))].filter(isOwn), ...misnamed],
    heldBack: left.filter(({ path }) => isOwn(path)),
  }
}

/** The files that are missing in the task's result. */
export const unsavedIn = async (copy: TaskWorkspace): Promise<string[]> => (await uncommittedIn(copy)).unsaved

/**
 * Those that may belong to the result all the same, as a film that the agent was to make, or that the user needs with it, as the
 * settings of a server. But where the user has such a build too, and doesn't commit it, each task would be told to lack it.
 */
export async function heldBackIn(copy: TaskWorkspace): Promise<LeftOut[]> {
  const { heldBack } = await uncommittedIn(copy)
  const isUsualBuild = (path: string) =>
    path.endsWith('/') && isOutputFolder(basename(path)) && existsSync(join(copy.root, path))
  return heldBack.filter(({ path, isPrivate }) => (!isPrivate || isSecretFile(path)) && !isUsualBuild(path))
}

/** One of the copies that a task has had. */
export interface TaskCopy {
  task: TaskRecord
  workspace: TaskWorkspace
}

/** The present one last. Those of a finished task may have been cleaned up. */
export function copiesOf(task: TaskRecord): TaskCopy[] {
  const { workspace, previousWorkspaces = [] } = task
  const copies = [...previousWorkspaces, ...(workspace ? [workspace] : [])]
  return copies.map((copy) => ({ task, workspace: copy }))
}

/** The skills, servers and private files that the copy alone has as they are. Git shows none of them. */
export async function hiddenIn({ task, workspace }: TaskCopy): Promise<string[]> {
  // In the project the user may have changed these since.
  const approved = new Set(task.workspaceProfile?.copies.map(({ path }) => path))
  const others = (await hiddenWork(workspace.worktree)).filter((path) => !approved.has(path))
  return [...others, ...(await changedPrivate(task, workspace))]
}

/**
 * What goes with the copy. `others` belong to no result, such as keys, reports that git ignores, and what its agent has made
 * of the project's skills.
 */
export async function lostWith(copy: TaskCopy): Promise<{ unsaved: string[]; others: string[] }> {
  const { task, workspace } = copy
  const [{ unsaved, heldBack }, hidden, ignored] = await Promise.all([
    uncommittedIn(workspace),
    hiddenIn(copy),
    ignoredWork({ repo: workspace.root, copy: workspace.worktree }),
  ])
  // The user has these himself, unless they are among the hidden ones.
  const given = new Set(task.workspaceProfile?.copies.map(({ path }) => path))
  return {
    unsaved,
    others: [
      ...heldBack.map(({ path }) => path),
      ...hidden,
      ...ignored.filter((path) => !given.has(path) && !unsaved.includes(path)),
    ],
  }
}

/** Puts the files of the last commit back as commands have found them, and answers which had been changed. */
export async function restoreFiles(copy: string): Promise<string[]> {
  const changed = await changedEntries(copy, ...ofLastCommit)
  if (changed.length > 0) await runGit(copy, [...SAFE_WRITE, 'reset', '-q', '--hard'], { long: true })
  return changed.map(({ path }) => path)
}

/** The files that set-up commands have added and git doesn't ignore; a folder ends with a slash. */
export const newFilesIn = async (copy: string): Promise<string[]> =>
  (await changedEntries(copy, '--untracked-files=normal', '--ignore-submodules=all')).map(({ path }) => path)

async function isRegistered(repo: string, copy: string): Promise<boolean> {
  const { items } = await listWorktrees(repo)
  return items.some(({ path }) => pathKey(path) === pathKey(copy))
}

/** Twice, since it may be locked. */
const forgetCopy = (repo: string, copy: string) =>
  gitLineOrEmpty(repo, ['worktree', 'remove', '--force', '--force', '--', copy])

/** A failure leaves nothing of this call behind, and touches nothing that was there before it but half a copy. */
async function addTaskWorktree(repo: string, branch: string, copy: string, commit: string): Promise<void> {
  if (existsSync(copy) && (await checkoutState(copy)) === 'dead') await forgetCopy(repo, copy)
  const hadFolder = existsSync(copy)
  const tip = await tipOf(repo, branch)
  // A restart may have cut git off between the branch and its copy. A branch with work on it is refused by git.
  const hasWork = tip && (await gitLine(repo, ['rev-list', '-n', '1', tip, `^${commit}`, '--']))
  const place = [tip && !hasWork ? '-B' : '-b', branch, copy, commit]
  try {
    await addWorktree(repo, copy, place)
  } catch (error) {
    if (!(await isRegistered(repo, copy))) {
      if (!tip) await gitLineOrEmpty(repo, ['branch', '-D', '--', branch])
      if (!hadFolder) await rm(copy, { recursive: true, force: true }).catch(() => {}) // the first failure is told
    }
    if (!TOO_LONG.test(messageOf(error))) throw error
    throw new Error(
      'Путь к проекту слишком длинный для рабочей копии задачи. Перенесите проект ближе к корню диска (например, C:\\dev\\проект). Исходные файлы не изменены.',
    )
  }
}

async function addCopy(repo: string, id: string, checkpoint: string, targetBranch: string): Promise<TaskWorkspace> {
  const branch = `yelto/task-${id}`
  const worktree = join(worktreesDirOf(repo), `t-${shortCopyName(id)}`)
  await addTaskWorktree(repo, branch, worktree, checkpoint)
  return { root: resolve(repo), worktree, branch, targetBranch, checkpoint }
}

/** Where the folder that the user has opened lies in its project. */
async function placeOf(folder: string): Promise<Pick<TaskWorkspace, 'sub'>> {
  const sub = await prefixOf(folder).catch(() => '') // it may be gone since the task was given
  return sub ? { sub } : {}
}

/** The first copy of a task, at the project's present commit. `folder`: the one from which the task was given. */
export async function createTaskWorkspace(
  root: string,
  taskId: string,
  expectedCheckpoint?: string,
  folder = root,
): Promise<TaskWorkspace> {
  if (!COPY_ID.test(taskId)) throw new Error('Некорректный идентификатор задачи')
  const obstacle = await obstacleTo(root)
  if (obstacle) throw new Error(`Рабочая копия задачи не сделана: ${obstacle.reason}.`)
  return withGitTurn(root, async (repo) => {
    const [branch, head] = await Promise.all([branchOf(repo), headOf(repo)])
    if (!branch || !head) {
      throw new Error(NO_PROJECT)
    }
    if (expectedCheckpoint && head !== expectedCheckpoint) {
      throw new Error('HEAD изменился после просмотра настроек. Просмотрите профиль снова.')
    }
    // The packages that git ignores are those that the copy is given.
    await hidePrivateIn(repo).catch((error) => console.warn(`[tasks] private files of ${repo}:`, error))
    return { ...(await addCopy(repo, taskId, head, branch)), ...(await placeOf(folder)) }
  })
}

/**
 * The first copy of a task whose journal doesn't name it yet, if it was made. Throws while it lacks files: to git they
 * are deleted, and the agent's next commit would delete them in the project too. `begunFor`: the branch for which the task was
 * given, unless by an older version.
 */
export async function findTaskWorkspace(
  root: string,
  taskId: string,
  checkpoint: string,
  folder = root,
  begunFor = '',
): Promise<TaskWorkspace | undefined> {
  const { items, toplevel } = await listWorktrees(root)
  const branch = `yelto/task-${taskId}`
  const made = items.find((item) => item.branch === branch)
  if (!made || !toplevel) return undefined
  if (made.locked) {
    if ((await checkoutState(made.path)) === 'dead') return undefined // it is made anew
    throw new Error(
      `Git ещё создаёт рабочую копию ${made.path} или был прерван. Повторите позже; если не поможет, создайте новую задачу.`,
    )
  }
  const targetBranch = begunFor || (await branchOf(toplevel))
  return { root: toplevel, worktree: made.path, branch, targetBranch, checkpoint, ...(await placeOf(folder)) }
}

/** Where a working tree stands. */
export async function standOf(folder: string) {
  const common = await commonDirOf(folder)
  const { branch, tip } = await chosenBranch(folder)
  return { common, head: tip || (await lastCommitOf(folder)), ref: branch ? `refs/heads/${branch}` : 'HEAD' }
}

const COPY_CHANGED = 'Рабочая копия задачи или ветка была изменена'

/** The copy is the task's, but what was done there is not on the task's branch. */
export class OtherBranchError extends Error {
  constructor(
    /** empty on a detached HEAD */
    readonly current: string,
    branch: string,
  ) {
    super(`${COPY_CHANGED}: в ней ${current ? `выбрана ветка ${current}` : 'не выбрана ветка'} вместо ${branch}.`)
  }
}

export const isCheckout = (folder: string) => existsSync(join(folder, '.git'))

/** The user has deleted the project, or git stopped while it removed the copy: then a repository around it would answer. */
export const hasNoRepository = async (worktree: string): Promise<boolean> =>
  !isCheckout(worktree) || (await topLevelOrNone(worktree)) === ''

/** The agent could commit nothing there, and nobody could accept its work. */
export async function requireRepository({ root, worktree }: TaskWorkspace): Promise<void> {
  const isThere = existsSync(root)
  // One that was cleaned up comes back from its branch.
  if ((isThere && !isCheckout(worktree)) || !(await hasNoRepository(worktree))) return
  throw new Error(
    isThere
      ? `Проект в ${root} склонировали или создали заново, и копия задачи с ним не связана. Её файлы целы и лежат в ${worktree}: перенесите нужные в проект и дайте новую задачу.`
      : `Папка проекта не найдена: ${root}. Верните её на прежнее место, чтобы продолжить задачу.`,
  )
}

/** Throws when the copy is no longer the task's. */
export async function verifyWorkspace(workspace: TaskWorkspace) {
  const { root, worktree, branch } = workspace
  await requireRepository(workspace)
  const [project, copy] = await Promise.all([standOf(root), standOf(worktree)])
  if (project.common !== copy.common) throw new Error(COPY_CHANGED)
  if (copy.ref !== `refs/heads/${branch}`) throw new OtherBranchError(shortRef(copy.ref), branch)
  return { project, copy }
}

const isWhole = async (worktree: string): Promise<boolean> =>
  existsSync(worktree) && (await checkoutState(worktree)) === 'whole'

/**
 * The copy of a finished task may have been cleaned up, or git was cut off as it made it anew. Its branch has stayed. Answers
 * whether the copy is new.
 */
export async function bringBackCopy({ root, worktree, branch }: TaskWorkspace): Promise<boolean> {
  if (await isWhole(worktree)) return false
  return withGitTurn(root, async (repo) => {
    // Whoever had the turn before may just have made it.
    if (await isWhole(worktree)) return false
    // Git may still know a lost one.
    await forgetCopy(repo, worktree)
    await addWorktree(repo, worktree, [worktree, branch])
    return true
  })
}

/** The branch that the result is meant for. The user may have renamed it since, such as master to main. */
export async function targetOf({ root, targetBranch }: Pick<TaskWorkspace, 'root' | 'targetBranch'>): Promise<string> {
  if (await tipOf(root, targetBranch)) return targetBranch
  const { branch } = await chosenBranch(root)
  return (await wasRenamed(root, targetBranch, branch)) ? branch : targetBranch
}

/**
 * The commit at which the work of a task begins that has had these copies. Those before it, as of an analysis, have brought
 * nothing, and the next one may have gone on to a later commit of the project's.
 */
export async function beginningOf(copies: readonly TaskWorkspace[]): Promise<string> {
  for (const { root, branch, checkpoint } of copies) if ((await tipOf(root, branch)) !== checkpoint) return checkpoint
  return copies.at(-1)?.checkpoint ?? ''
}

/**
 * A copy without any work goes on to the present commit of the branch that its result is meant for: days may lie between a
 * task and its start, or between an analysis and the next question. `begunAt`: see `beginningOf`. A copy that begins at
 * another commit has the work of those before it, unless that branch has the commit too.
 */
export async function followTarget(given: TaskWorkspace, begunAt = given.checkpoint): Promise<TaskWorkspace> {
  const { root, worktree, branch, checkpoint } = given
  await keepToFiles(worktree, branch)
  const targetBranch = await targetOf(given)
  const workspace = targetBranch === given.targetBranch ? given : { ...given, targetBranch }
  const target = await tipOf(worktree, targetBranch)
  if (!target || target === checkpoint) return workspace
  const ownWork = ['rev-list', '-n', '1', checkpoint, `^${target}`, '--']
  if (checkpoint !== begunAt && (await gitLine(worktree, ownWork))) return workspace
  const { head, ref } = await standOf(worktree)
  const hasCommits = ref !== `refs/heads/${branch}` || ![checkpoint, target].includes(head)
  if (hasCommits || (await unsavedIn(workspace)).length > 0) return workspace
  // Also where the user has amended or rebased that branch since.
  await moveTo(worktree, target)
  await fillSubmodules({ from: root, to: worktree, before: checkpoint }).catch((error) =>
    console.warn('[tasks] submodules:', error),
  )
  return { ...workspace, checkpoint: target }
}

/** For the user, who may have gone on to another branch since he gave the task. Empty when he hasn't. */
export async function otherBranchIn({ root, worktree, targetBranch }: TaskWorkspace): Promise<string> {
  const chosen = await branchOf(root)
  if (!chosen || chosen === targetBranch) return ''
  const isGone = !(await tipOf(worktree, targetBranch))
  return `Агент видит код ветки ${targetBranch}${isGone ? ', которой больше нет' : ''}, а в проекте выбрана ${chosen}`
}

/** A further copy from the last commit of the present one, which stays as it is. */
export async function continueTaskWorkspace(
  current: TaskWorkspace,
  copyId: string,
  expectedHead: string,
): Promise<TaskWorkspace> {
  if (!COPY_ID.test(copyId)) throw new Error('Некорректный идентификатор копии')
  return withGitTurn(current.root, async (repo) => {
    await verifyWorkspace(current)
    const unsaved = await unsavedIn(current)
    if (unsaved.length > 0) {
      throw new Error(
        `Сначала сохраните изменения в ветке задачи: новый режим использует последний коммит. Изменены: ${named(unsaved)}.`,
      )
    }
    if ((await headOf(current.worktree)) !== expectedHead) {
      throw new Error('Коммит задачи изменился после просмотра политики')
    }
    const next = await addCopy(repo, copyId, expectedHead, current.targetBranch)
    // The project's own submodules lack what the task has committed in them.
    await fillSubmodules({ from: current.worktree, to: next.worktree }).catch((error) =>
      console.warn('[tasks] submodules:', error),
    )
    return { ...next, sub: current.sub }
  })
}
