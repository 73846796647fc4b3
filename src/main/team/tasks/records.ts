import { existsSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { commonDirOf, gitLine } from '#main/base/git'
import { isRecord, serialQueues } from '#shared/base'
import { onAnsweringDisks, PRIVATE_FOLDER, pathKey, requireDisk, writeJsonAtomic } from '#shared/platform'
import {
  goesOnByItself,
  isUuid,
  type MergeCandidate,
  type RecoveryIssue,
  type StandingResult,
  TASK_MODES,
  TASK_STATUSES,
  type TaskRecord,
  type TaskStatus,
  type TaskWorkspace,
  TEAM_MODES,
  taskIsReadOnly,
} from '#shared/team/tasks'
import { discardMergeCandidate } from './candidates.ts'
import { mayRest, readIndex, stampOf, writeIndex } from './journal-index.ts'
import { readRecoverableJournal } from './workspace/recoverable-journal.ts'
import { findTaskWorkspace } from './worktrees.ts'

/** Fields of the next record; one that is undefined takes the field away. */
export type TaskPatch = Partial<Omit<TaskRecord, 'id' | 'version' | 'status' | 'events' | 'updatedAt'>>

export interface TaskRecordsDeps {
  /** holds one journal for each task */
  directory: string
  /** What has broken off the tasks that the journals show at work; the application's own restart unless it says so. */
  brokenOffBy?: string
  /** after every change, with the task's new record */
  changed(task: TaskRecord): void
  /** The task has been removed. */
  gone(id: string): void
  /** Ends the chat's program and all that its agent has left running. */
  endWork(chatId: string): Promise<unknown>
  /** Some journals lack what has happened, and wait for the disk; false when none does any more. */
  onStuck?(isAny: boolean): void
}

/** More would only use up file handles. */
const READ_AT_ONCE = 50
/** A disk may be full for a while. */
const WRITE_AGAIN_MS = 3000

const isOneOf = (choices: readonly unknown[], value: unknown) => choices.includes(value)

function isTaskRecord(value: unknown, file: string): value is TaskRecord {
  if (!isRecord(value)) return false
  const { version, id, root, instruction, requestHash, mode, teamMode, status, quality, events } = value
  return (
    version === 1 &&
    `${id}.json` === file &&
    [root, instruction, requestHash].every((text) => typeof text === 'string') &&
    typeof mode === 'string' &&
    Object.hasOwn(TASK_MODES, mode) &&
    isOneOf(['solo', ...TEAM_MODES], teamMode) &&
    isOneOf(TASK_STATUSES, status) &&
    isRecord(quality) &&
    Array.isArray(quality.commands) &&
    Array.isArray(events) &&
    events.every((event, i) => isRecord(event) && event.seq === i + 1 && typeof event.message === 'string')
  )
}

/** The user may have committed on top of it since, or gone on to another branch. */
const isMerged = (root: string, { commit, targetBranch }: MergeCandidate): Promise<boolean> =>
  gitLine(root, ['rev-list', '-n', '1', commit, `^refs/heads/${targetBranch}`, '--']).then(
    (missing) => !missing,
    () => false,
  )

/** Where a task stands outside the archive: what was accepted or answered stays so. */
export const statusOutsideArchive = ({ mergedCommit, mode, result }: TaskRecord): 'done' | 'paused' =>
  mergedCommit || (taskIsReadOnly(mode) && result) ? 'done' : 'paused'

/** What the user could accept or read before the turn that is under way, or that begins now. */
export const resultBefore = ({ status, stood }: TaskRecord): StandingResult | undefined =>
  status === 'ready' || status === 'done' ? status : stood

/**
 * The tasks of one process, each in a journal of its own. A record is never changed in place: every change makes the
 * next one, writes it whole and only then shows it to anybody.
 */
export class TaskRecords {
  /** What works on a task outside the queue, at most one of each kind. An entry marks the task as busy. */
  readonly checks = new Map<string, AbortController>()
  readonly lifecycle = new Map<string, AbortController>()
  readonly previews = new Map<string, AbortController>()

  isDisposed = false

  private readonly records = new Map<string, TaskRecord>()
  /** Tasks that have rested since the last start. Until somebody asks for one, only its brief record is in memory. */
  private readonly asleep = new Set<string>()
  /** Their journals lack what has happened. */
  private readonly stuck = new Set<string>()
  private readonly issues: RecoveryIssue[] = []
  /** By repository: a merge there may run the project's hooks for minutes, and the tasks of other projects go on. */
  private readonly queues = serialQueues()
  /** The repository of each folder, as it was first found: a task never changes its queue. */
  private readonly repositories = new Map<string, Promise<string>>()
  private loading?: Promise<void>

  constructor(private readonly deps: TaskRecordsDeps) {}

  init(): Promise<void> {
    this.loading ??= this.load().catch((error) => {
      // A full disk, for instance: the next request tries again.
      this.loading = undefined
      throw error
    })
    return this.loading
  }

  /** Before anything is done with the task. */
  async wake(id: string): Promise<void> {
    await this.init()
    if (!this.asleep.has(id)) return
    const { value, issue } = await this.read(`${id}.json`)
    if (!this.asleep.delete(id)) return // another call was faster
    if (value) this.records.set(id, value)
    else this.records.delete(id)
    if (issue) this.issues.push(issue)
    if (value && issue) await this.serial(id, () => this.pauseRestored(value, issue))
  }

  /** The newest first. Those that nobody has asked for may be in brief. */
  list(): TaskRecord[] {
    return [...this.records.values()].sort((a, b) => b.createdAt - a.createdAt)
  }

  find(id: string): TaskRecord | undefined {
    return this.records.get(id)
  }

  get(id: string): TaskRecord {
    const record = this.records.get(id)
    if (!record) throw new Error('Задача не найдена')
    return record
  }

  /** A stopped validation, which only waits for its command to end, doesn't count. */
  isValidating(id: string): boolean {
    return this.checks.get(id)?.signal.aborted === false
  }

  /** The task changes its state by itself: it is being checked, or waits for a place for its agent. */
  goesOn(id: string): boolean {
    const waits = this.records.get(id)?.status === 'queued' && this.lifecycle.get(id)?.signal.aborted === false
    return waits || this.isValidating(id)
  }

  /** Something works on the task beside the queue. */
  isOccupied(id: string): boolean {
    return [this.checks, this.lifecycle, this.previews].some((runs) => runs.has(id))
  }

  recoveryIssues(): RecoveryIssue[] {
    return [...this.issues]
  }

  /** The task has a journal, but neither it nor its backup can be read. Both stay as they are. */
  isDamaged(id: string): boolean {
    return this.issues.some(({ file, recovered }) => !recovered && file === this.journalOf(id))
  }

  /** Every change of a record goes through here, so that no two build on the same old one. */
  serial<T>(id: string, job: () => T | Promise<T>): Promise<T> {
    const { folder, root = id } = this.records.get(id) ?? {}
    return this.serialIn(folder ?? root, job)
  }

  /** The same for all tasks of the folder's repository: the user may have opened several of its folders. */
  async serialIn<T>(folder: string, job: () => T | Promise<T>): Promise<T> {
    return this.queues.run(await this.repositoryOf(folder), job)
  }

  /** Resolves when the changes asked for so far have ended, in whatever project. */
  async settled(): Promise<void> {
    await Promise.all(this.repositories.values())
    await this.queues.settled()
  }

  /** When the write fails, the task stays as it was, unless `onFailure` takes that. */
  async save(
    record: TaskRecord,
    status: TaskStatus,
    message: string,
    patch: TaskPatch = {},
    onFailure?: (error: unknown) => void,
  ): Promise<TaskRecord> {
    if (this.asleep.has(record.id)) throw new Error(`The brief record of ${record.id} must not replace its journal`)
    const at = Date.now()
    const runId = patch.runId ?? record.runId
    const event = { seq: record.events.length + 1, at, type: status, message, ...(runId && { runId }) }
    const { cutOff, asks, waits, stood: _, ...before } = record
    const stood = (status === 'queued' || status === 'running') && resultBefore(record)
    const still = {
      ...(status === 'queued' && waits && { waits }),
      ...(stood && { stood }),
      // Its preview, for instance, goes on and ends without a change of the task.
      ...(record.status === status && cutOff && { cutOff }),
      ...(record.status === status && asks && { asks }),
      // The agent may have changed what was checked.
      ...(record.status === 'running' && status === 'paused' && { candidate: undefined, checks: undefined }),
    }
    const events = [...record.events, event]
    const next: TaskRecord = { ...before, ...still, ...patch, status, updatedAt: at, events }
    const written = this.write(next)
    await (onFailure ? written.catch(onFailure) : written)
    this.records.set(record.id, next)
    this.discardOldCandidate(record, next)
    this.endOldWork(record, next)
    try {
      this.deps.changed(next)
    } catch (error) {
      console.error('[tasks] changed:', error) // the change itself stands
    }
    return next
  }

  /**
   * For what has happened and nobody would tell again, such as the end of a turn: without it the task would look busy
   * for ever. When the write fails, the task shows it all the same, and its journal follows as soon as it can.
   */
  note(record: TaskRecord, status: TaskStatus, message: string, patch?: TaskPatch): Promise<TaskRecord> {
    return this.save(record, status, message, patch, (error) => this.writeLater(record.id, error))
  }

  /** Takes away the task's journal, and what was kept of damaged ones. */
  async forget(id: string): Promise<void> {
    const { directory } = this.deps
    const own = (await readdir(directory)).filter((file) => file.startsWith(`${id}.json`))
    // The journal itself comes last: until then the task is there, and can be removed again.
    for (const file of own.sort().reverse()) await rm(join(directory, file), { force: true })
    this.records.delete(id)
    this.noteStuck(id, false)
    this.deps.gone(id)
  }

  /** What still runs writes nothing more; the next start finds the journals as they are. */
  dispose(): void {
    this.isDisposed = true
    for (const runs of [this.checks, this.lifecycle, this.previews]) for (const run of runs.values()) run.abort()
  }

  /** Nobody waits for it. */
  discard(workspace: TaskWorkspace, candidate: MergeCandidate): void {
    discardMergeCandidate(workspace, candidate).catch((error) => console.warn('[tasks] candidate cleanup:', error))
  }

  private repositoryOf(folder: string): Promise<string> {
    const known = this.repositories.get(folder)
    if (known) return known
    const found = commonDirOf(folder).then(pathKey, () => pathKey(folder)) // it may be gone
    this.repositories.set(folder, found)
    return found
  }

  private journalOf(id: string): string {
    return join(this.deps.directory, `${id}.json`)
  }

  private async write(record: TaskRecord) {
    await writeJsonAtomic(this.journalOf(record.id), record)
    this.noteStuck(record.id, false)
  }

  private writeLater(id: string, error: unknown) {
    console.error('[tasks] the journal waits for the disk:', error)
    if (this.stuck.has(id)) return // the next try brings this along
    this.noteStuck(id, true)
    const write = async () => {
      // Another change may have brought it along.
      if (this.stuck.has(id) && !this.isDisposed) await this.write(this.get(id))
    }
    const again = () => this.serial(id, write).catch(later)
    const later = () => void setTimeout(again, WRITE_AGAIN_MS).unref()
    later()
  }

  private noteStuck(id: string, isStuck: boolean) {
    const before = this.stuck.size > 0
    if (isStuck) this.stuck.add(id)
    else this.stuck.delete(id)
    if (this.stuck.size > 0 !== before) this.deps.onStuck?.(!before)
  }

  private discardOldCandidate({ candidate, workspace }: TaskRecord, next: TaskRecord) {
    const outdated = next.candidate?.worktree !== candidate?.worktree
    if (!candidate || !workspace || !(outdated || next.status === 'done')) return
    if (!existsSync(candidate.worktree)) return // the candidate's folder went when the task was done
    this.discard(workspace, candidate)
  }

  /** A server that the agent has left running would answer the user and later tasks from a copy that is done with. */
  private endOldWork({ chatId, status, mode }: TaskRecord, next: TaskRecord) {
    const isOver = (next.status === 'done' || next.status === 'archived') && next.status !== status
    if (!chatId || taskIsReadOnly(mode) || !(isOver || next.chatId !== chatId)) return
    this.deps.endWork(chatId).catch((error) => console.warn('[tasks] what the agent left running:', error))
  }

  private async load() {
    const { directory } = this.deps
    this.issues.length = 0
    await mkdir(directory, { recursive: true, mode: PRIVATE_FOLDER })
    const files = (await readdir(directory)).filter((file) => file.endsWith('.json') && isUuid(file.slice(0, -5)))
    const index = await readIndex(directory)
    const stamps = new Map<string, string>()
    for (let next = 0; next < files.length; next += READ_AT_ONCE) {
      const journals = await Promise.all(
        files.slice(next, next + READ_AT_ONCE).map(async (file) => {
          const stamp = await stampOf(join(directory, file))
          const known = index.get(file.slice(0, -5))
          const isKnown = known?.stamp === stamp
          const journal = isKnown ? { value: known.task, issue: undefined } : await this.read(file)
          return { ...journal, stamp, isKnown }
        }),
      )
      for (const { value, issue, stamp, isKnown } of journals) {
        if (issue) this.issues.push(issue)
        if (!value) continue
        this.records.set(value.id, value)
        stamps.set(value.id, stamp)
        if (isKnown) this.asleep.add(value.id)
        else if (issue) await this.pauseRestored(value, issue)
        else await this.settle(value)
      }
    }
    // Nobody waits for it, nor for the disks of the projects.
    this.noteResting(stamps, index.size).catch((error) => console.warn('[tasks] index:', error))
  }

  /** `stamps`: by task, of the journals as they were read. `known`: how many tasks the index has. */
  private async noteResting(stamps: ReadonlyMap<string, string>, known: number) {
    const tasks = [...this.records.values()]
    const answering = new Set(await onAnsweringDisks(tasks))
    const resting = tasks.filter((task) => mayRest(task, answering.has(task)))
    if (resting.length === known && resting.every(({ id }) => this.asleep.has(id))) return
    const entries = resting.map((task) => ({ stamp: stamps.get(task.id) ?? '', task }))
    await writeIndex(this.deps.directory, entries)
  }

  private read(file: string) {
    const isOwn = (value: unknown): value is TaskRecord => isTaskRecord(value, file)
    return readRecoverableJournal(join(this.deps.directory, file), isOwn)
  }

  private pauseRestored(record: TaskRecord, { message }: RecoveryIssue) {
    return this.save(record, 'paused', message, {
      runId: undefined,
      cutOff: undefined, // what came after the backup is unknown
      ...(record.preview && { preview: { state: 'stopped' } }),
    })
  }

  /** What was in progress has ended with the process, and nothing of it starts again by itself. */
  private async settle(found: TaskRecord) {
    let record = found
    if (record.preview?.state === 'running') {
      const message = 'Предпросмотр был прерван. Проверьте порт перед новым запуском.'
      record = await this.save(record, record.status, message, { preview: { state: 'stopped' } })
    }
    const { id, status, candidate, root, folder, begunFor, workspace, workspaceProfile: profile } = record
    if (status === 'done') {
      const merged = record
      requireDisk(root).then(
        () => this.discardOldCandidate(merged, merged),
        () => {}, // a later start removes it
      )
    }
    if (!goesOnByItself(record)) return
    if (status === 'merging' && candidate && (await isMerged(root, candidate))) {
      const message = 'После перезапуска подтверждён уже выполненный merge'
      await this.save(record, 'done', message, { mergedCommit: candidate.commit })
      return
    }
    this.deps.changed(record) // whoever calls the user for tasks must know that it was at work
    const { brokenOffBy = 'Приложение перезапущено.' } = this.deps
    const message = `${brokenOffBy} Проверьте прошлую сессию перед продолжением; автоматического повтора не было.`
    const unnamedCopy =
      !workspace &&
      profile &&
      (await findTaskWorkspace(root, id, profile.checkpoint, folder, begunFor).catch(() => undefined)) // unfinished
    const copy = unnamedCopy && { workspace: unnamedCopy, root: unnamedCopy.root }
    const stands = status === 'archiving' ? statusOutsideArchive(record) : 'paused'
    await this.save(record, stands, message, { runId: undefined, error: message, cutOff: true, ...copy })
  }
}
