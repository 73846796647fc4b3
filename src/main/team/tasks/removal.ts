import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import {
  branchOf,
  headOf,
  listWorktrees,
  removeOwnCopy,
  requireUnused,
  runGit,
  SAFE_WRITE,
  sayLeftOut,
  withGitTurn,
} from '#main/base/git'
import { isTaskWorktree, partOf } from '#shared/project/git'
import type { TaskRecord, TaskWorkspace } from '#shared/team/tasks'
import { discardMergeCandidate, isCandidatePath, retainedRefOf } from './candidates.ts'
import type { TaskServiceDeps } from './deps.ts'
import { removeTaskCopy } from './orphans.ts'
import type { TaskRecords } from './records.ts'
import { TaskRefusal } from './refusal.ts'
import { TaskRun } from './task-run.ts'
import {
  copiesOf,
  hasNoRepository,
  heldBackIn,
  hiddenIn,
  isCheckout,
  lostWith,
  named,
  type TaskCopy,
} from './worktrees.ts'

const REMOVABLE = ['done', 'paused', 'failed', 'queued', 'ready', 'archived']

const presentCopies = (tasks: readonly TaskRecord[]): TaskCopy[] =>
  tasks.flatMap(copiesOf).filter(({ workspace }) => existsSync(workspace.worktree))

/** What nobody has any more when the tasks are removed: files that are in no commit. */
export async function onlyInCopies(tasks: readonly TaskRecord[]): Promise<string[]> {
  const files: string[] = []
  for (const copy of presentCopies(tasks)) {
    const { worktree } = copy.workspace
    if (await hasNoRepository(worktree)) {
      files.push(worktree)
      continue
    }
    // What git can't read, as with an index that a power cut has damaged, may be anything.
    const lost = await lostWith(copy).catch(() => undefined)
    files.push(...(lost ? [...lost.unsaved, ...lost.others] : [`${worktree} (Git не читает эту копию)`]))
  }
  return [...new Set(files)]
}

/**
 * What the user accepts are commits. The agent's copy also has skills, servers and private files that are in none: what it has
 * changed there is named to him, behind the message. So are large files and the like, which nobody tells it to commit.
 * `toInstall`: see `CopyPackages`.
 */
export async function withLeftBehind(message: string, tasks: readonly TaskRecord[], toInstall = ''): Promise<string> {
  const left = toInstall ? [toInstall] : []
  for (const copy of presentCopies(tasks)) {
    const { worktree } = copy.workspace
    const unknown = (error: unknown) => {
      console.warn(`[tasks] files outside git in ${worktree}:`, error)
      return []
    }
    const files = await hiddenIn(copy).catch(unknown)
    if (files.length > 0)
      left.push(`Файлы вне Git, изменённые агентом, остались в его копии ${worktree}: ${named(files)}.`)
    const heldBack = await heldBackIn(copy.workspace).catch(unknown)
    if (heldBack.length > 0)
      left.push(`Агент не закоммитил, и в результат не вошло: ${sayLeftOut(heldBack)}. Это осталось в ${worktree}.`)
  }
  return left.length > 0 ? [message.replace(/\.?$/, '.'), ...left].join(' ') : message
}

/** A team's role was copied from the copy of another task, which may be gone, and the main folder may be bare. */
async function projectOf(worktree: string, root: string): Promise<string> {
  const { items } = await listWorktrees(worktree)
  const own = items.find(({ path, branch, head }) => head && !isTaskWorktree(path, branch) && isCheckout(path))
  return own?.path ?? root
}

/** When no git can do it. */
async function removeFolders(worktree: string): Promise<void> {
  for (const folder of [partOf(worktree), worktree]) await rm(folder, { recursive: true, force: true })
}

async function removeCandidate({ workspace, candidate }: TaskRecord): Promise<void> {
  if (!workspace || !candidate) return
  const { worktree } = candidate
  try {
    if (!existsSync(worktree)) return
    if (!(await hasNoRepository(worktree))) {
      await discardMergeCandidate({ ...workspace, root: await projectOf(worktree, workspace.root) }, candidate)
    } else if (isCandidatePath(worktree)) await removeFolders(worktree)
  } catch (error) {
    // Once a result is accepted its candidate goes by itself, behind whatever else holds the project's git.
    if (existsSync(worktree)) throw error
  }
}

async function removeCopy(copy: TaskWorkspace): Promise<void> {
  const { worktree, branch } = copy
  await requireUnused(worktree)
  if (await hasNoRepository(worktree)) {
    if (isTaskWorktree(worktree, branch)) await removeFolders(worktree)
    return
  }
  await withGitTurn(await projectOf(worktree, copy.root), async (repo) => {
    // Of commits on no branch only this folder knows.
    if (!(await branchOf(worktree))) {
      await runGit(repo, ['update-ref', retainedRefOf(worktree), await headOf(worktree)])
    }
    await runGit(worktree, [...SAFE_WRITE, 'reset', '-q', '--hard'], { long: true }).then(
      () => removeTaskCopy(repo, copy),
      // Git can't read the copy. All that goes with it has been named to the user.
      () => removeOwnCopy(repo, worktree, true),
    )
  })
}

/** Removes tasks for good: journal, chats and copies. Their branches stay, and with them all that was committed. */
export class TaskRemoval {
  private readonly runs = new Set<Promise<void>>()

  constructor(
    private readonly records: TaskRecords,
    private readonly deps: Pick<TaskServiceDeps, 'removeChat' | 'endWork'>,
  ) {}

  /** Goes on in the background. `discard`: the user knows of the files that only the copies have. */
  remove(id: string, discard: boolean): Promise<void> {
    return this.records.serial(id, async () => {
      const record = this.records.get(id)
      const { status } = record
      if (!REMOVABLE.includes(status) || this.records.isOccupied(id)) {
        throw new TaskRefusal('Остановите выполнение и предпросмотр перед удалением')
      }
      const files = discard ? [] : await onlyInCopies([record])
      if (files.length > 0) throw new Error(`В копии задачи есть незакоммиченные файлы: ${named(files)}.`)
      await this.records.save(record, 'archiving', 'Удаление задачи и её рабочей копии')
      const run = new TaskRun(id, this.records, this.records.lifecycle)
      const removal = run
        .carryOut(() => this.finish(run, record), status)
        .catch((error) => console.error('[tasks] removal:', error))
        .finally(() => this.runs.delete(removal))
      this.runs.add(removal)
    })
  }

  /** The programs of its agents rest in its copies for a while after a turn, and may still write there. */
  async endWork({ chatId, previousChats = [] }: TaskRecord): Promise<void> {
    for (const chat of [...previousChats, chatId]) if (chat) await this.deps.endWork(chat)
  }

  /** Resolves when all that have begun have ended. */
  async settled(): Promise<void> {
    await Promise.all(this.runs)
  }

  private async finish(run: TaskRun, record: TaskRecord) {
    const { id, chatId, previousChats = [] } = record
    await this.endWork(record)
    await removeCandidate(record)
    for (const { workspace } of presentCopies([record])) {
      run.continueOrEnd()
      await removeCopy(workspace)
    }
    for (const chat of [...previousChats, chatId]) {
      run.continueOrEnd()
      if (chat) await this.deps.removeChat(chat)
    }
    await this.records.serial(id, async () => {
      run.continueOrEnd()
      await this.records.forget(id)
      run.release()
    })
  }
}
