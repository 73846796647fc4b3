import { gitFailure } from '#main/base/git'
import type { CommandResult, TaskRecord, TaskStatus } from '#shared/team/tasks'
import type { TaskPatch, TaskRecords } from './records.ts'

/** Thrown when another run or a stop has taken over: nothing more is to be written. */
class Superseded extends Error {}

/** Work on a task beside the queue. It can only save while it is the task's run and nobody has stopped it. */
export class TaskRun {
  private readonly controller = new AbortController()
  readonly signal = this.controller.signal

  constructor(
    readonly id: string,
    private readonly records: TaskRecords,
    private readonly runs: Map<string, AbortController>,
  ) {
    runs.set(id, this.controller)
    // A turn that ended just before still wants its result checked, and merged.
    if (records.isDisposed) this.controller.abort()
  }

  get isOver(): boolean {
    return this.signal.aborted || this.runs.get(this.id) !== this.controller
  }

  continueOrEnd(): void {
    if (this.isOver) throw new Superseded()
  }

  /** For work that can't be stopped: the run ends without it. */
  unlessStopped<T>(work: () => Promise<T>): Promise<T> {
    this.continueOrEnd()
    const stopped = new Promise<never>((_, reject) => {
      this.signal.addEventListener('abort', () => reject(new Superseded()), { once: true })
    })
    return Promise.race([work(), stopped])
  }

  save(status: TaskStatus, message: string, patch?: TaskPatch): Promise<TaskRecord> {
    return this.records.serial(this.id, () => {
      this.continueOrEnd()
      return this.records.save(this.records.get(this.id), status, message, patch)
    })
  }

  /** The last word of the run. With it the task is free, for whoever looks at it through the queue. */
  finish(status: TaskStatus, message: string, patch?: TaskPatch): Promise<void> {
    return this.records.serial(this.id, async () => {
      this.continueOrEnd()
      await this.records.note(this.records.get(this.id), status, message, patch)
      this.release()
    })
  }

  release(): void {
    if (this.runs.get(this.id) === this.controller) this.runs.delete(this.id)
  }

  /** What goes wrong in the work becomes the task's error, with the given status. */
  async carryOut(work: () => Promise<void>, failed: TaskStatus): Promise<void> {
    try {
      this.continueOrEnd()
      await work()
    } catch (error) {
      const message = gitFailure(error)
      if (!this.isOver) await this.finish(failed, message, { error: message })
    } finally {
      this.release()
    }
  }
}

/** Runs commands up to the first that fails: its result is the answer. `show` gets all results so far. */
export async function runInOrder(
  commands: readonly string[],
  earlier: readonly CommandResult[],
  run: (command: string) => Promise<CommandResult>,
  show: (result: CommandResult, results: CommandResult[]) => Promise<unknown>,
): Promise<CommandResult | undefined> {
  const results = [...earlier]
  for (const command of commands) {
    const result = await run(command)
    results.push(result)
    await show(result, [...results])
    if (!result.ok) return result
  }
}
