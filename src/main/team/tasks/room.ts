import { existsSync } from 'node:fs'
import { removeCompiled } from '#main/project/copies'
import { onAnsweringDisks } from '#shared/platform'
import type { TaskRecord } from '#shared/team/tasks'
import type { CopyPackages } from './packages.ts'
import type { TaskRecords } from './records.ts'
import { copiesOf, type TaskCopy } from './worktrees.ts'

/** Whoever goes on with a finished task mostly does so on the same day. Later its agent compiles everything anew. */
const COMPILED_STAYS_MS = 86_400_000
/** Hundreds of megabytes in each copy. Copied back, they delay whatever is to run there. */
const PACKAGES_STAY_MS = 7 * 86_400_000

/** Takes from copies what compilers and installers have left there, once nobody is to build in them any more. */
export class CopyRoom {
  /** Finished tasks whose copies were looked through. One that goes on gets another record. */
  private readonly seen = { compiled: new WeakSet<TaskRecord>(), packages: new WeakSet<TaskRecord>() }

  constructor(
    private readonly records: TaskRecords,
    private readonly packages: CopyPackages,
  ) {}

  /** After a check of this task: each of them leaves as much as the agent's own builds. */
  async save(id: string): Promise<void> {
    const { status, candidate } = this.records.find(id) ?? {}
    // That of a merged task is removed as a whole, and the next check may have begun.
    if (candidate && status !== 'done' && !this.records.checks.has(id) && this.isThere(candidate.worktree)) {
      await removeCompiled(candidate.worktree)
    }
    await this.eachFinished(COMPILED_STAYS_MS, this.seen.compiled, ({ workspace }, since) =>
      removeCompiled(workspace.worktree, since),
    )
    await this.eachFinished(PACKAGES_STAY_MS, this.seen.packages, ({ task, workspace }, since) =>
      this.packages.saveRoom(task, workspace, since),
    )
  }

  private async eachFinished(
    stays: number,
    seen: WeakSet<TaskRecord>,
    empty: (copy: TaskCopy, unusedSince: number) => Promise<void>,
  ) {
    const since = Date.now() - stays
    for (const task of await onAnsweringDisks(this.records.list())) {
      const isOver = task.status === 'done' || task.status === 'archived'
      if (!isOver || task.updatedAt > since || seen.has(task)) continue
      // The copy before may have taken minutes, and the task's preview have started meanwhile.
      const isAtRest = () => !this.records.isOccupied(task.id) && this.records.find(task.id) === task
      if (!isAtRest()) continue
      seen.add(task)
      for (const copy of copiesOf(task)) {
        if (isAtRest() && this.isThere(copy.workspace.worktree)) await empty(copy, since)
      }
    }
  }

  private isThere(copy: string): boolean {
    return !this.records.isDisposed && existsSync(copy)
  }
}
