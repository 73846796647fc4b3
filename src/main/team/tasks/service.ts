import { serialQueues } from '#shared/base'
import type { ChatEvent } from '#shared/programs/chats'
import type {
  CandidateCleanup,
  CandidateCleanupInput,
  OrphanCandidate,
  RecoveryIssue,
  TaskCreateInput,
  TaskModeInput,
  TaskRecord,
  TurnOrder,
  WorkspaceProfile,
} from '#shared/team/tasks'
import { isBusy } from '#shared/team/tasks'
import { TaskArchive } from './archive.ts'
import { runQualityCommand } from './commands/command.ts'
import { TaskCreation } from './creation.ts'
import type { TaskServiceDeps } from './deps.ts'
import { TaskModeChange } from './mode-change.ts'
import { cleanupOrphanCandidate, inspectOrphanCandidates } from './orphans.ts'
import { CopyPackages } from './packages.ts'
import { CopyPreparation } from './preparation.ts'
import { Previews } from './previews/previews.ts'
import { resultBefore, statusOutsideArchive, TaskRecords } from './records.ts'
import { TaskRemoval } from './removal.ts'
import { standsAfter, TaskTurns, TURN_ENDED, withTask } from './turns.ts'
import { TaskValidation } from './validation.ts'
import { copiesOf, requireRepository, type TaskCopy } from './worktrees.ts'

/**
 * The tasks of one process: instructions that agents carry out in copies of their own. The main process has one for
 * the tasks that run in it, the executor another for those in the background.
 */
export class TaskService {
  private readonly records: TaskRecords
  private readonly packages: CopyPackages
  private readonly preparation: CopyPreparation
  private readonly creation: TaskCreation
  private readonly turns: TaskTurns
  private readonly validation: TaskValidation
  private readonly modes: TaskModeChange
  private readonly archives: TaskArchive
  private readonly removals: TaskRemoval
  private readonly previews: Previews
  /** Each message goes on from those before it. */
  private readonly messages = serialQueues()

  constructor(private readonly deps: TaskServiceDeps) {
    const run = deps.runCheck ?? runQualityCommand
    this.records = new TaskRecords(deps)
    this.packages = new CopyPackages(this.records, deps)
    this.preparation = new CopyPreparation(this.records, this.packages, deps, run)
    this.creation = new TaskCreation(this.records, this.preparation)
    this.turns = new TaskTurns(this.records, this.packages, deps)
    this.validation = new TaskValidation(this.records, this.turns, this.packages, run)
    this.modes = new TaskModeChange(this.records, this.preparation, deps)
    this.archives = new TaskArchive(this.records, this.preparation, this.packages, run)
    this.removals = new TaskRemoval(this.records, deps)
    this.previews = new Previews(this.records, this.packages, run)
  }

  /** Reads the journals once. Every other operation waits for it. */
  init(): Promise<void> {
    return this.records.init()
  }

  /** The newest first. The records are never changed in place. */
  list(): TaskRecord[] {
    return this.records.list()
  }

  /** Resolves when all changes asked for so far have ended. */
  settled(): Promise<void> {
    return this.records.settled()
  }

  /**
   * The tasks after all changes under way in the project of this one. A paused task whose id is in `repairing` goes on by
   * itself.
   */
  async afterChanges(id: string): Promise<{ tasks: TaskRecord[]; repairing: ReadonlySet<string> }> {
    await this.init()
    return this.records.serial(id, () => {
      const tasks = this.list()
      const repairing = tasks.filter(({ id }) => this.records.goesOn(id)).map(({ id }) => id)
      return { tasks, repairing: new Set(repairing) }
    })
  }

  async has(id: string): Promise<boolean> {
    await this.init()
    return this.records.find(id) !== undefined
  }

  async get(id: string): Promise<TaskRecord> {
    await this.records.wake(id)
    return this.records.get(id)
  }

  recoveryIssues(): RecoveryIssue[] {
    return this.records.recoveryIssues()
  }

  /** The copies of all tasks, those that they still need and the others. */
  private copies(): { used: string[]; finished: TaskCopy[] } {
    const used: string[] = []
    const finished: TaskCopy[] = []
    for (const task of [...this.list(), ...(this.deps.otherTasks?.() ?? [])]) {
      const { id, status, candidate } = task
      const copies = copiesOf(task)
      const isOver = (status === 'done' || status === 'archived') && !this.records.isOccupied(id)
      if (isOver) finished.push(...copies)
      else used.push(...copies.map(({ workspace }) => workspace.worktree))
      if (candidate && !isOver) used.push(candidate.worktree)
    }
    return { used, finished }
  }

  async create(input: Partial<TaskCreateInput>): Promise<TaskRecord> {
    await this.records.wake(input.id ?? '')
    return this.creation.create(input)
  }

  async resumeSetup(id: string, digest: string, confirmed: boolean): Promise<void> {
    await this.records.wake(id)
    return this.creation.resumeSetup(id, digest, confirmed)
  }

  /** Does nothing for a task that is whole. */
  async finishCreation(id: string): Promise<TaskRecord> {
    await this.records.wake(id)
    return this.creation.finish(id)
  }

  /** Tasks that were stopped or put away before their first turn. Only their team can start them. */
  async queueAgain(ids: readonly string[]): Promise<void> {
    await this.init()
    for (const id of ids) {
      await this.records.serial(id, async () => {
        const record = this.records.find(id)
        if (record?.status !== 'paused' || !record.chatId) return
        await this.records.save(record, 'queued', 'Можно запускать агента', { error: undefined })
      })
    }
  }

  /** See `CopyPackages`. */
  toInstall(task: TaskRecord): Promise<string> {
    return this.packages.toInstall(task)
  }

  /** Does nothing for a task that has begun. */
  async followProject(id: string): Promise<void> {
    const record = await this.get(id)
    if (record.status !== 'queued') return
    await this.preparation.bringBack(record)
    return this.turns.follow(record)
  }

  /** `order` stands in for the task's own instruction in this turn. `isMessage`: see `TaskTurns.start`. */
  async start(id: string, order?: TurnOrder, isMessage = false): Promise<TaskRecord> {
    const record = await this.finishCreation(id)
    if (record.status === 'preparing') return record
    if (record.workspace) await requireRepository(record.workspace)
    await this.preparation.bringBack(record)
    return this.turns.start(id, order, undefined, isMessage)
  }

  /**
   * What the user writes to the agent is its next turn. It brings along what the agent was to hear and has not: earlier
   * messages that wait for its place, why a check has failed, and in a new chat the task itself. The turn's start repeats the
   * `messageId`.
   */
  say(id: string, text: string, messageId?: string): Promise<TaskRecord> {
    return this.messages.run(id, async () => {
      const task = await this.get(id)
      const { chatId = '', order } = task
      const events = (await this.deps.hasChat(chatId)) ? await this.deps.readChat(chatId) : []
      // Of a long chat these are only the last ones.
      const isKnown = events.some(({ type }) => type === 'turn.start' || type === 'turn.end')
      const unheard = order?.heard ? undefined : order
      // One that a restart has cut off on its way comes once more.
      const isRepeated = unheard && `\n\n${unheard.instruction}`.endsWith(`\n\n${text}`)
      const after = (before = '') => [before, isRepeated ? '' : text].filter(Boolean).join('\n\n')
      const words = after(unheard?.instruction)
      const instruction = isKnown ? words : withTask(task, words)
      const said = { said: after(unheard?.said), messageId: messageId ?? unheard?.messageId }
      return this.start(id, { ...unheard, instruction, ...said }, true)
    })
  }

  /** Goes on where the task was cut off. One that is at work, or needs the user's attention, stays as it is. */
  async resume(id: string): Promise<void> {
    const { status, events, cutOff, autoMerge } = await this.get(id)
    const isCutOff = cutOff !== undefined && (status === 'paused' || status === 'ready')
    const waits = isCutOff || status === 'queued' || (status === 'ready' && autoMerge)
    if (!waits || this.records.goesOn(id)) return
    // Where a turn is stopped an earlier result may stand again, which is no answer to that turn.
    const last = events.findLast(({ type }) => type !== 'paused' && type !== 'ready')
    const hasAnswer = last?.message === TURN_ENDED || ['checking', 'merging'].includes(last?.type ?? '')
    if (hasAnswer || (status === 'ready' && !isCutOff)) await this.check(id)
    else await this.start(id)
  }

  /** For every turn that ends in any chat. */
  async turnEnded(event: ChatEvent<'turn.end'>): Promise<void> {
    await this.init()
    return this.turns.ended(event, (record) => this.validation.begin(record))
  }

  async stop(id: string): Promise<void> {
    await this.records.wake(id)
    const { chatId, status, turnId } = this.records.get(id)
    const isStarting = status === 'running' && !turnId
    const wentOn = this.abort(id) || isStarting
    // The agent doesn't wait for what holds the queue, such as the merge of another task or its own start.
    const stopped = chatId && status === 'running' ? this.deps.stop(chatId) : undefined
    stopped?.catch(() => {}) // told below
    // The turn's end comes behind this, so the journal says who has stopped it.
    await this.records.serial(id, async () => {
      const goesOn = this.abort(id) || wentOn // also what began while this waited
      await stopped
      const record = this.records.get(id)
      const isStopped = stopped !== undefined && record.turnId === turnId
      if (record.chatId && record.status === 'running' && !isStopped) await this.deps.stop(record.chatId)
      // The start that this has broken off was refused, and has left the earlier result.
      const isBack = isStarting && record.error !== undefined && resultBefore(record) === record.status
      if ((record.status === 'done' && !isBack) || record.status === 'archived') return
      // A result that waited to be accepted has only to be checked again.
      const isCutOff = isBusy(record.status) || record.status === 'ready' || record.cutOff || goesOn
      // Nothing else is wrong with it: a start that was broken off has failed only for that.
      const cutOff = isCutOff ? { cutOff: true as const, error: undefined } : {}
      const isPutAway = record.status === 'archiving' // or removed, and then some files may be gone
      const message = `Остановлено пользователем${isPutAway ? '' : '; файлы сохранены'}`
      const afterTurn = isBack ? record.status : await standsAfter(record)
      const stands = isPutAway ? statusOutsideArchive(record) : afterTurn
      await this.records.note(record, stands, message, { runId: undefined, ...cutOff })
    })
  }

  async check(id: string): Promise<void> {
    await this.preparation.bringBack(await this.get(id))
    return this.validation.check(id)
  }

  async merge(id: string): Promise<void> {
    await this.records.wake(id)
    return this.validation.merge(id)
  }

  async modeProfile(id: string, mode: unknown): Promise<WorkspaceProfile> {
    await this.preparation.bringBack(await this.get(id))
    return this.modes.profile(id, mode)
  }

  async changeMode(input: Partial<TaskModeInput>): Promise<TaskRecord> {
    await this.records.wake(input.id ?? '')
    return this.modes.change(input)
  }

  async runWorkspace(id: string): Promise<void> {
    await this.preparation.bringBack(await this.get(id))
    return this.previews.run(id)
  }

  async stopPreview(id: string): Promise<void> {
    await this.records.wake(id)
    this.previews.stop(id)
  }

  async archive(id: string): Promise<void> {
    await this.records.wake(id)
    return this.archives.archive(id)
  }

  async restore(id: string): Promise<void> {
    await this.records.wake(id)
    return this.archives.restore(id)
  }

  /** `discard`: also when files go with its copies that are in no commit. */
  async remove(id: string, discard: boolean): Promise<void> {
    await this.records.wake(id)
    return this.removals.remove(id, discard)
  }

  /** Resolves when the removals that have begun have ended, well or not. */
  removalsSettled(): Promise<void> {
    return this.removals.settled()
  }

  async orphanCandidates(root: string): Promise<OrphanCandidate[]> {
    await this.init()
    return this.records.serialIn(root, () => {
      const { used, finished } = this.copies()
      return inspectOrphanCandidates(root, used, finished)
    })
  }

  async cleanupCandidate(input: Partial<CandidateCleanupInput>): Promise<CandidateCleanup> {
    const { root = '', path = '', digest = '', confirmed } = input
    if (confirmed !== true) throw new Error('Подтвердите удаление чистой временной копии')
    await this.init()
    return this.records.serialIn(root, () => {
      if (this.list().some(({ id, status }) => isBusy(status) || this.records.isOccupied(id))) {
        throw new Error('Остановите задачи и preview перед очисткой')
      }
      const { used, finished } = this.copies()
      return cleanupOrphanCandidate(root, path, digest, used, finished, (task) => this.removals.endWork(task))
    })
  }

  /** What runs beside the queue ends and writes nothing more. */
  dispose(): void {
    this.records.dispose()
  }

  /** Whether the task would have gone on by itself. */
  private abort(id: string): boolean {
    const goesOn = this.records.goesOn(id)
    for (const runs of [this.records.checks, this.records.lifecycle, this.records.previews]) runs.get(id)?.abort()
    return goesOn
  }
}
