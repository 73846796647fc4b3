import { existsSync } from 'node:fs'
import { mkdir, realpath, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import {
  branchOf,
  gitLine,
  gitLineOrEmpty,
  headOf,
  listWorktrees,
  obstacleTo,
  runGit,
  runGitWithHooks,
  worktreesDirOf,
} from '#main/base/git'
import { messageOf } from '#shared/base'
import { pathKey } from '#shared/platform'
import type { TaskWorkspace } from '#shared/team/tasks'
import { withGitTurn } from './git-turn.ts'

const COPY_ID = /^[0-9a-f-]{36}$/i
/** Windows' git refuses paths of more than 260 characters without it. */
export const LONG_PATHS = ['-c', 'core.longpaths=true'] as const
const TOO_LONG = /GIT_DIR'? too big|File ?name too long/i

export const NO_PROJECT = 'Нужен Git-проект с первым коммитом и выбранной веткой. Исходные файлы не изменены.'

/** Short, since a project's own deep paths follow it. */
export const shortCopyName = (id: string): string => id.replaceAll('-', '').slice(0, 12).toLowerCase()

export async function assertClean(folder: string, message: string): Promise<void> {
  if ((await runGit(folder, ['status', '--porcelain', '--untracked-files=all'])).trim()) throw new Error(message)
}

/** Tests that run side by side; of several failures the first in the list is told. */
export async function requireAll(...tests: Promise<unknown>[]): Promise<void> {
  const failed = (await Promise.allSettled(tests)).find(({ status }) => status === 'rejected')
  if (failed?.status === 'rejected') throw failed.reason
}

async function isRegistered(repo: string, copy: string): Promise<boolean> {
  const { items } = await listWorktrees(repo)
  return items.some(({ path }) => pathKey(path) === pathKey(copy))
}

/** A failure leaves nothing of this call behind, and touches nothing that was there before it. */
async function addTaskWorktree(repo: string, branch: string, copy: string, commit: string): Promise<void> {
  const hadFolder = existsSync(copy)
  const tip = await gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', `refs/heads/${branch}`])
  // A restart may have cut git off between the branch and its copy. A branch with work on it is refused by git.
  const place = tip === commit ? [copy, branch] : ['-b', branch, copy, commit]
  try {
    await mkdir(dirname(copy), { recursive: true })
    await runGitWithHooks(repo, [...LONG_PATHS, 'worktree', 'add', ...place])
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

/** The first copy of a task, at the project's present commit. */
export async function createTaskWorkspace(
  root: string,
  taskId: string,
  expectedCheckpoint?: string,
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
    return addCopy(repo, taskId, head, branch)
  })
}

/**
 * The first copy of a task whose journal doesn't name it yet, if it was made. Throws while it lacks files: to git they
 * are deleted, and the agent's next commit would delete them in the project too.
 */
export async function findTaskWorkspace(
  root: string,
  taskId: string,
  checkpoint: string,
): Promise<TaskWorkspace | undefined> {
  const { items, toplevel } = await listWorktrees(root)
  const branch = `yelto/task-${taskId}`
  const made = items.find((item) => item.branch === branch)
  if (!made || !toplevel) return undefined
  if (made.locked) {
    throw new Error(
      `Git ещё создаёт рабочую копию ${made.path} или был прерван. Повторите позже; если не поможет, создайте новую задачу.`,
    )
  }
  return { root: toplevel, worktree: made.path, branch, targetBranch: await branchOf(toplevel), checkpoint }
}

/** Where a working tree stands. One call of git: a merge asks for it several times, and each call is a process. */
export async function standOf(folder: string) {
  const args = ['rev-parse', '--git-common-dir', 'HEAD', '--symbolic-full-name', 'HEAD']
  const lines = (await gitLine(folder, args)).split('\n')
  const [head = '', ref = ''] = lines.splice(-2)
  return { common: await realpath(resolve(folder, lines.join('\n'))), head, ref }
}

/** Throws when the copy is no longer the task's. */
export async function verifyWorkspace({ root, worktree, branch }: TaskWorkspace) {
  const [project, copy] = await Promise.all([standOf(root), standOf(worktree)])
  if (project.common !== copy.common || copy.ref !== `refs/heads/${branch}`) {
    throw new Error('Рабочая копия задачи или ветка была изменена')
  }
  return { project, copy }
}

/** A further copy from the last commit of the present one, which stays as it is. */
export async function continueTaskWorkspace(
  current: TaskWorkspace,
  copyId: string,
  expectedHead: string,
): Promise<TaskWorkspace> {
  if (!COPY_ID.test(copyId)) throw new Error('Некорректный идентификатор копии')
  return withGitTurn(current.root, async (repo) => {
    const unsaved = 'Сначала сохраните изменения в ветке задачи: новый режим использует последний коммит.'
    await requireAll(verifyWorkspace(current), assertClean(current.worktree, unsaved))
    if ((await headOf(current.worktree)) !== expectedHead) {
      throw new Error('Коммит задачи изменился после просмотра политики')
    }
    return addCopy(repo, copyId, expectedHead, current.targetBranch)
  })
}
