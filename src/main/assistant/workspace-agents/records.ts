import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#main/base/timing'
import type { WorkspaceAgentEntry, WorkspaceAgentMode } from '#shared/assistant'
import { isRecord, numberOnly, objectOrEmpty, onlyObjects, onlyTexts, serialQueue, textOrEmpty } from '#shared/base'
import { readJsonSync, readWithBackupSync, writeJsonAtomic } from '#shared/platform'
import { courseOf, oneLine } from './briefing.ts'

const STATE = 'workspaces.json'
const PENDING = 'pending.json'
const UNREPORTED = 'unreported.json'
const LOG_MAX = 200
const HISTORY_MAX = 24
/** So much of a request names it. */
const SHOWN = 80
const SAVE_MS = 400
/** A disk may be full for a while. */
const RETRY_MS = 10_000
/** After a longer break the answers of panes whose programs have ended with the application belong to something else. */
const PENDING_RESTORE_MS = 30 * 60_000

export interface WorkspaceAgentRecord {
  mode: WorkspaceAgentMode
  /** Of the brain's own session. */
  sessionId: string
  /** The session exists, and is continued from now on. */
  sessionStarted: boolean
  /** Characters that were said in it. */
  sessionLength: number
  /** Its last message was stopped or has failed, and still stands there. */
  isUnanswered: boolean
  /** Oldest first. */
  log: WorkspaceAgentEntry[]
  /** Stands in for a session where the program has none, or has it no longer. */
  codexHistory: string[]
  /** The entries of requests whose turns have not ended yet. */
  unheard: string[]
}

/** A task that was typed into a pane and waits for the pane's answer. */
export interface PendingPaneTask {
  workspaceId: string
  /** One line. */
  task: string
  title: string
  at: number
  /** Of the task that the global agent gave. */
  requestId?: string
  /** The id of the log's entry with the human's request, from which more steps may follow. */
  origin?: string
  /** When the pane had taken it. */
  sentAt: number
  delivered: true
  /** Why the turn broke off, and what was told of it. The pane's next answer counts unless it gets something else to do. */
  cutOff?: string
  /** Why parts of the same job that other panes had got are lost for good. */
  othersLost?: JobError[]
  /** The pane has got something else to do since: only its next answer is this task's. */
  isOvertaken?: true
  /** The pane has answered it before its background work was over: which of its later answers comes next. */
  laterAnswers?: number
  /** The pane has ended its turn with a question to the human: what comes of his answer belongs to the task too. */
  asks?: true
  /** What he has written there since. */
  reply?: string
  /** The human has stopped the workspace's agent since: the answer is told, and leads to nothing more. */
  isStopped?: true
}

export interface JobError {
  error: string
  /** Of the pane that has failed. */
  title?: string
}

/** What has come of a task of the global agent, until that is reported. */
export interface JobNews {
  workspaceId: string
  summaries: string[]
  errors: JobError[]
}

/** What a pane has answered to a task. */
export interface TaskAnswer {
  paneId: string
  task: PendingPaneTask
  answer: string
  /** What it has answered to the human since. */
  since?: string
}

const freshSession = () => ({
  sessionId: randomUUID(),
  sessionStarted: false,
  sessionLength: 0,
  isUnanswered: false,
})

const freshRecord = (): WorkspaceAgentRecord => ({
  mode: 'agent',
  ...freshSession(),
  log: [],
  codexHistory: [],
  unheard: [],
})

/** Looking at a workspace's agent makes a record too. */
const hasContent = ([, { mode, sessionStarted, log, codexHistory }]: [string, WorkspaceAgentRecord]) =>
  mode !== 'agent' || sessionStarted || log.length > 0 || codexHistory.length > 0

/** What was said last counts too: older versions have stored nothing else. */
function unanswered(log: readonly WorkspaceAgentEntry[], unheard: readonly string[]): WorkspaceAgentEntry[] {
  return log.flatMap((entry) => {
    if (entry.kind !== 'user' || !(unheard.includes(entry.id) || entry === log.at(-1))) return []
    const text = `приложение перезапущено — запрос «${oneLine(entry.text, SHOWN)}» остался без ответа, повторите его`
    return { id: `${entry.id}-lost`, at: entry.at, kind: 'error', text }
  })
}

/** Takes the place of the note that a pane would get its task. */
export const outcomeFor = ({ id, at }: WorkspaceAgentEntry, title: string, error?: string): WorkspaceAgentEntry =>
  error
    ? { id, at, kind: 'error', text: `«${title}»: ${error}` }
    : { id, at, kind: 'note', text: `«${title}» освободился, задача отправлена` }

const LOST = { state: 'failed', error: 'приложение перезапущено — не отправлено' } as const

/** The tasks that were on their way when the application ended are lost, and the log says so. */
function withLostTask(entry: WorkspaceAgentEntry): WorkspaceAgentEntry {
  if (entry.kind === 'route' && entry.state === 'sending') return { ...entry, ...LOST }
  return entry.kind === 'note' && entry.promisedTo ? outcomeFor(entry, entry.promisedTo, LOST.error) : entry
}

function storedRecord(value: unknown): WorkspaceAgentRecord {
  const { mode, sessionId, sessionStarted, sessionLength, isUnanswered, log, codexHistory, unheard } =
    objectOrEmpty(value)
  const known = onlyObjects(log).filter(({ kind }) => typeof kind === 'string') as unknown as WorkspaceAgentEntry[]
  const entries = [...known, ...unanswered(known, onlyTexts(unheard))]
  const [id, length] = [textOrEmpty(sessionId), numberOnly(sessionLength)]
  // Older versions have not counted, and let a session grow for months.
  const session =
    id && length !== undefined
      ? {
          sessionId: id,
          sessionStarted: sessionStarted === true,
          sessionLength: length,
          isUnanswered: isUnanswered === true,
        }
      : freshSession()
  return {
    mode: mode === 'terminals' ? mode : 'agent',
    ...session,
    log: entries.slice(-LOG_MAX).map(withLostTask),
    codexHistory: onlyTexts(codexHistory).slice(-HISTORY_MAX),
    unheard: [],
  }
}

/** What the agents of all workspaces remember, and the tasks whose answers they wait for. */
export class AgentRecords {
  private readonly records = new Map<string, WorkspaceAgentRecord>()
  /** By pane, the oldest first: the pane's next answer belongs to the first one. */
  readonly pending = new Map<string, PendingPaneTask[]>()
  /** By pane, the answered task that waits for work in the background or for the human: what that comes to is told as well. */
  readonly unfinished = new Map<string, PendingPaneTask>()
  /** Until the workspace's agent has retold them, and given out what follows from them. */
  readonly unreported = new Set<TaskAnswer>()
  /** By the global agent's task. */
  readonly news = new Map<string, JobNews>()
  private readonly writes = serialQueue()
  private saving?: { cancel(): void }
  private readonly stateFile: string
  private readonly pendingFile: string
  private readonly unreportedFile: string
  /** The files that are there and cannot be read: nothing takes their place. */
  private readonly locked = new Set<string>()

  constructor(
    dir: string,
    private readonly clock: Clock,
    outlived: (paneId: string) => boolean,
  ) {
    this.stateFile = join(dir, STATE)
    this.pendingFile = join(dir, PENDING)
    this.unreportedFile = join(dir, UNREPORTED)
    for (const [id, value] of Object.entries(this.read<Record<string, unknown>>(this.stateFile) ?? {}))
      if (isRecord(value)) this.records.set(id, storedRecord(value))
    for (const [paneId, tasks] of Object.entries(this.read<Record<string, unknown>>(this.pendingFile) ?? {})) {
      const known = (onlyObjects(tasks) as unknown as PendingPaneTask[]).filter(
        ({ task, workspaceId, sentAt, cutOff, asks }) =>
          typeof task === 'string' &&
          this.records.has(workspaceId) &&
          (cutOff || asks || outlived(paneId) || clock.now() - Number(sentAt) < PENDING_RESTORE_MS),
      )
      const [first] = known
      if (first?.asks || first?.laterAnswers) {
        // The background has ended with the pane's program.
        if (first.asks || outlived(paneId)) this.unfinished.set(paneId, first)
      } else if (first) this.pending.set(paneId, known)
    }
    for (const owed of onlyObjects(this.read(this.unreportedFile))) {
      const { requestId, workspaceId, summaries, errors } = owed
      if (this.records.has(objectOrEmpty(owed.task).workspaceId as string))
        this.unreported.add(owed as unknown as TaskAnswer)
      else if (typeof requestId === 'string' && this.records.has(workspaceId as string))
        this.news.set(requestId, {
          workspaceId: workspaceId as string,
          summaries: onlyTexts(summaries),
          errors: onlyObjects(errors) as unknown as JobError[],
        })
    }
  }

  private read<T>(file: string): T | null {
    const { value, blocked } = readWithBackupSync<T>(file)
    if (blocked) this.locked.add(file)
    return value
  }

  /** Some workspace's agent was used, in this run or in an earlier one. */
  static isUsed(dir: string): boolean {
    return existsSync(join(dir, STATE))
  }

  /** When the application was closed, panes owed answers, or what they had answered was yet to be retold. */
  static isOwed(dir: string): boolean {
    return [PENDING, UNREPORTED].some((file) => Object.keys(readJsonSync<object>(join(dir, file)) ?? {}).length > 0)
  }

  has(workspaceId: string): boolean {
    return this.records.has(workspaceId)
  }

  /** Made at its first mention. */
  of(workspaceId: string): WorkspaceAgentRecord {
    const record = this.records.get(workspaceId) ?? freshRecord()
    this.records.set(workspaceId, record)
    return record
  }

  change(workspaceId: string, part: Partial<WorkspaceAgentRecord>): void {
    Object.assign(this.of(workspaceId), part)
    this.persist()
  }

  /** Replaces the entry with the same id, or adds it. */
  put(workspaceId: string, entry: WorkspaceAgentEntry): void {
    const { log } = this.of(workspaceId)
    const place = log.findIndex(({ id }) => id === entry.id)
    if (place >= 0) log[place] = entry
    else log.push(entry)
    log.splice(0, log.length - LOG_MAX)
    this.persist()
  }

  remember(workspaceId: string, ...lines: string[]): void {
    const { codexHistory } = this.of(workspaceId)
    this.change(workspaceId, { codexHistory: [...codexHistory, ...lines].slice(-HISTORY_MAX) })
  }

  /**
   * What stands in for a session. It reaches back to the oldest request that panes still work on: a step of that may be
   * due next, and one that was sent since then must not pass for one that is due.
   */
  history(workspaceId: string): string[] {
    const { log, codexHistory, unheard } = this.of(workspaceId)
    const open = this.openRequests(log)
    const first = log.findIndex(({ id }) => open.has(id))
    if (first < 0) return codexHistory
    const heard = log.slice(first).filter(({ id }) => !unheard.includes(id))
    return [...codexHistory, ...courseOf(heard, open)]
  }

  /** Panes have yet to get or to answer a task that came of them, or the answer is yet to be retold. */
  private openRequests(log: readonly WorkspaceAgentEntry[]): Set<string | undefined> {
    const answered = [...this.unreported].map(({ task }) => task)
    const tasks = [...[...this.pending.values()].flat(), ...this.unfinished.values(), ...answered]
    const given = tasks.flatMap(({ isStopped, origin }) => (isStopped ? [] : origin))
    const onTheirWay = log.flatMap((entry) => (entry.kind === 'route' && entry.state === 'sending' ? entry.origin : []))
    return new Set([...given, ...onTheirWay])
  }

  /** The next message goes to a new session, together with what was said last. */
  renewSession(workspaceId: string): void {
    this.change(workspaceId, freshSession())
  }

  forget(workspaceId: string): void {
    if (this.records.delete(workspaceId)) this.persist()
  }

  /** The workspaces in which nothing has happened since then. */
  restingSince(time: number): string[] {
    return [...this.records].flatMap(([id, { log }]) => ((log.at(-1)?.at ?? 0) < time ? id : []))
  }

  reset(workspaceId: string): void {
    this.change(workspaceId, { ...freshRecord(), mode: this.of(workspaceId).mode })
  }

  persist(): void {
    this.saving ??= this.clock.after(SAVE_MS, () => void this.flush())
  }

  flush(): Promise<void> {
    this.saving?.cancel()
    this.saving = undefined
    return this.writes.run(async () => {
      try {
        // What the other files hold goes by it.
        if (this.locked.has(this.stateFile)) throw new Error(`${this.stateFile} не прочитан`)
        const write = async (file: string, value: unknown) => {
          if (!this.locked.has(file)) await writeJsonAtomic(file, value, { pretty: false, backup: false })
        }
        await write(this.stateFile, Object.fromEntries([...this.records].filter(hasContent)))
        const unfinished = [...this.unfinished].map(([paneId, task]) => [paneId, [task]] as const)
        await write(this.pendingFile, Object.fromEntries([...unfinished, ...this.pending]))
        // In one file: what is retold is no longer an answer that waits for it.
        const news = [...this.news].map(([requestId, told]) => ({ requestId, ...told }))
        await write(this.unreportedFile, [...this.unreported, ...news])
      } catch (error) {
        console.warn('[YeltoAgent/ws] состояние не записано:', error)
        if (!this.locked.has(this.stateFile)) this.saving ??= this.clock.after(RETRY_MS, () => void this.flush())
      }
    })
  }
}
