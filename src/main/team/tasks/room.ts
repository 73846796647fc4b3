import { existsSync } from 'node:fs'
import { removeCompiled } from '#main/project/copies'
import type { TaskRecord } from '#shared/team/tasks'
import type { TaskRecords } from './records.ts'
import { copiesOf } from './worktrees.ts'

/** Whoever goes on with a finished task mostly does so on the same day. Later its agent compiles everything anew. */
const COMPILED_STAYS_MS = 86_400_000

/** Takes from copies what compilers have left there, once nobody is to build in them any more. */
export class CopyRoom {
  /** Finished tasks whose copies were looked through. One that goes on gets another record. */
  private readonly seen = new WeakSet<TaskRecord>()

  constructor(private readonly records: TaskRecords) {}

  /** After a check of this task: each of them leaves as much as the agent's own builds. */
  async save(id: string): Promise<void> {
    const { status, candidate } = this.records.find(id) ?? {}
    // That of a merged task is removed as a whole, and the next check may have begun.
    if (candidate && status !== 'done' && !this.records.checks.has(id)) await this.empty(candidate.worktree)
    const since = Date.now() - COMPILED_STAYS_MS
    for (const task of this.records.list()) {
      const isOver = task.status === 'done' || task.status === 'archived'
      if (!isOver || task.updatedAt > since || this.seen.has(task)) continue
      // The one before may have taken minutes.
      if (this.records.isOccupied(task.id) || this.records.find(task.id) !== task) continue
      this.seen.add(task)
      for (const { workspace } of copiesOf(task)) await this.empty(workspace.worktree, since)
    }
  }

  private async empty(copy: string, unusedSince?: number) {
    if (!this.records.isDisposed && existsSync(copy)) await removeCompiled(copy, unusedSince)
  }
}
