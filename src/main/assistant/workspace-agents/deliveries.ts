// Brings tasks into panes, one at a time, and ties each answer to the task that it answers.

import { type Clock, pause } from '#main/base/timing'
import { messageOf, serialQueues } from '#shared/base'
import type { AgentStatus } from '#shared/programs/harness'
import { oneLine } from './briefing.ts'
import type { DelegatedJobs } from './jobs.ts'
import type { WorkspaceLog } from './log.ts'
import type { AgentRecords, PendingPaneTask } from './records.ts'

const BUSY_POLL_MS = 1000
const BUSY_MAX_MS = 30 * 60_000
/** A turn that was interrupted reports no end, but its program shows a free input line. */
const FREE_SIGHTINGS = 3
const HOLD_MS = 15_000
const HOLD_POLL_MS = 250
const PENDING_TTL_MS = 3 * 60 * 60_000
const IDLE_MIN_AFTER_SEND_MS = 5000
const IDLE_GRACE_MS = 20_000
const RESULT = 1200
const NO_ANSWER = 'терминал закончил ход без ответа'

export interface DeliveryTarget {
  paneId: string
  title: string
  /** The pane's kind, or the program of a new one. */
  agent: string
  created: boolean
}

export interface DeliveriesDeps {
  records: AgentRecords
  log: WorkspaceLog
  jobs: DelegatedJobs
  clock: Clock
  disposed(): boolean
  ensurePane(paneId: string): Promise<unknown>
  statusOf(paneId: string): AgentStatus | undefined
  promptReady(paneId: string): boolean | null
  /** After a stop nothing is typed any more. */
  submitPrompt(paneId: string, text: string, signal: AbortSignal): Promise<boolean>
  takeRefusal(paneId: string): string | undefined
  /** A pane has answered; the task is none that only the user waits for. */
  answered(paneId: string, task: PendingPaneTask, answer: string): void
}

export class PaneDeliveries {
  private readonly typing = serialQueues()
  private readonly generations = new Map<string, number>()
  private readonly idleChecks = new Map<string, { cancel(): void }>()
  private readonly lastSent = new Map<string, string>()

  constructor(private readonly deps: DeliveriesDeps) {}

  lastTask(paneId: string): string | undefined {
    return this.lastSent.get(paneId)
  }

  async deliver(
    workspaceId: string,
    target: DeliveryTarget,
    text: string,
    signal: AbortSignal,
    requestId?: string,
  ): Promise<void> {
    const { log, jobs } = this.deps
    const { paneId, title, agent, created } = target
    const route = log.add(workspaceId, {
      kind: 'route',
      paneId,
      title,
      agent,
      text: oneLine(text, 280),
      state: 'sending',
      ...(created && { created }),
    })
    await this.typing.run(paneId, async () => {
      const generation = this.generation(paneId)
      const task: PendingPaneTask = {
        workspaceId,
        task: oneLine(text, 300),
        title,
        at: this.deps.clock.now(),
        ...(requestId && { requestId }),
      }
      const error = await this.type(target, task, text, generation, signal).catch(messageOf)
      log.put(workspaceId, { ...route, ...(error ? { state: 'failed', error } : { state: 'delivered' }) })
      if (error !== undefined) {
        this.drop(paneId, task)
        jobs.finish(requestId, { error: error || 'Терминал не принял задачу' })
        return
      }
      task.delivered = true
      this.lastSent.set(paneId, task.task)
      this.deps.records.persist()
      if (agent === 'shell') {
        const summary = `Команда отправлена в терминал «${title}»; его вывод YeltoAgent не читает.`
        jobs.finish(requestId, { summary })
      } else await this.holdUntilStarted(paneId, task, generation)
    })
  }

  /** `endedAt`, `startedAt`: of the turn that brought the answer. */
  onCompletion(paneId: string, text: string, endedAt = 0, startedAt = 0): void {
    const { records, log, jobs, clock } = this.deps
    const answer = text.trim()
    let head = this.head(paneId)
    while (head?.sentAt && clock.now() - head.sentAt > PENDING_TTL_MS) {
      this.drop(paneId, head)
      if (records.has(head.workspaceId))
        log.add(head.workspaceId, { kind: 'note', text: `«${head.title}»: ответа так и не было` })
      jobs.finish(head.requestId, { error: 'Ответа от терминала не было' })
      head = this.head(paneId)
    }
    if (!head?.delivered || !answer || this.isBefore(head, endedAt) || this.isBefore(head, startedAt)) return
    this.drop(paneId, head)
    if (!records.has(head.workspaceId)) return
    log.add(head.workspaceId, { kind: 'result', paneId, title: head.title, text: answer.slice(0, RESULT) })
    if (head.requestId || records.of(head.workspaceId).mode === 'agent') this.deps.answered(paneId, head, answer)
  }

  /** The pane's turn brought no answer: its next one must not be taken for this task's. */
  onTurnEnded(paneId: string, reason = NO_ANSWER, endedAt = this.deps.clock.now()): void {
    const { records, log, jobs } = this.deps
    const head = this.head(paneId)
    // Until the text is in, an end is that of the turn before.
    if (!head?.delivered || this.isBefore(head, endedAt)) return
    this.drop(paneId, head)
    if (records.has(head.workspaceId)) log.add(head.workspaceId, { kind: 'note', text: `«${head.title}»: ${reason}` })
    jobs.finish(head.requestId, { error: reason })
  }

  /** For programs that report no end of a turn. */
  onPaneIdle(paneId: string): void {
    const { clock, statusOf } = this.deps
    const head = this.head(paneId)
    if (!head?.delivered || clock.now() - (head.sentAt ?? 0) < IDLE_MIN_AFTER_SEND_MS) return
    this.idleChecks.get(paneId)?.cancel()
    const check = clock.after(IDLE_GRACE_MS, () => {
      this.idleChecks.delete(paneId)
      if (this.head(paneId) === head && statusOf(paneId) === 'idle') this.onTurnEnded(paneId)
    })
    this.idleChecks.set(paneId, check)
  }

  /** The pane's process has ended. */
  forgetPane(paneId: string): void {
    this.idleChecks.get(paneId)?.cancel()
    this.idleChecks.delete(paneId)
    const tasks = this.deps.records.pending.get(paneId) ?? []
    this.deps.records.pending.delete(paneId)
    this.lastSent.delete(paneId)
    this.generations.set(paneId, this.generation(paneId) + 1)
    if (tasks.length === 0) return
    this.deps.records.persist()
    for (const { requestId, delivered } of tasks)
      if (delivered) this.deps.jobs.finish(requestId, { error: 'Терминал закрыт до ответа' })
  }

  forgetTasksOf(workspaceId: string): void {
    for (const [paneId, tasks] of [...this.deps.records.pending])
      if (tasks.some((task) => task.workspaceId === workspaceId)) this.forgetPane(paneId)
  }

  private generation(paneId: string): number {
    return this.generations.get(paneId) ?? 0
  }

  private head(paneId: string): PendingPaneTask | undefined {
    return this.deps.records.pending.get(paneId)?.[0]
  }

  private isBefore({ sentAt = 0 }: PendingPaneTask, time: number): boolean {
    return time > 0 && time < sentAt
  }

  private drop(paneId: string, task: PendingPaneTask) {
    const { records } = this.deps
    const left = (records.pending.get(paneId) ?? []).filter((other) => other !== task)
    if (left.length > 0) records.pending.set(paneId, left)
    else records.pending.delete(paneId)
    records.persist()
  }

  /** Answers why the pane did not get the text; the empty text for an unknown reason. */
  private async type(
    { paneId, agent }: DeliveryTarget,
    task: PendingPaneTask,
    text: string,
    generation: number,
    signal: AbortSignal,
  ): Promise<string | undefined> {
    const { ensurePane, records, clock, submitPrompt, takeRefusal } = this.deps
    await ensurePane(paneId)
    const refused = await this.waitFree(paneId, generation, signal)
    if (refused) return refused
    if (agent !== 'shell') {
      task.sentAt = clock.now()
      records.pending.set(paneId, [...(records.pending.get(paneId) ?? []), task])
    }
    if (await submitPrompt(paneId, text, signal)) return undefined
    if (signal.aborted) return 'остановлено'
    return takeRefusal(paneId) ?? 'терминал не принял текст'
  }

  private async waitFree(paneId: string, generation: number, signal: AbortSignal): Promise<string | undefined> {
    const { clock, disposed, statusOf, promptReady } = this.deps
    const since = clock.now()
    for (let sightings = 0; ; await pause(clock, BUSY_POLL_MS)) {
      if (this.generation(paneId) !== generation || disposed()) return 'терминал закрыт до отправки'
      if (signal.aborted) return 'остановлено'
      const status = statusOf(paneId)
      if (status !== 'working' && status !== 'waiting') return undefined
      sightings = status === 'working' && promptReady(paneId) ? sightings + 1 : 0
      if (sightings >= FREE_SIGHTINGS) return undefined
      if (clock.now() - since > BUSY_MAX_MS) return 'терминал занят слишком долго — задачу не отправил'
    }
  }

  /** The next task for the pane must find it at work. */
  private async holdUntilStarted(paneId: string, task: PendingPaneTask, generation: number) {
    const { clock, disposed, statusOf, records } = this.deps
    if (!statusOf(paneId)) return
    for (let waited = 0; waited < HOLD_MS; waited += HOLD_POLL_MS) {
      const isPending = records.pending.get(paneId)?.includes(task)
      if (this.generation(paneId) !== generation || disposed() || statusOf(paneId) === 'working' || !isPending) return
      await pause(clock, HOLD_POLL_MS)
    }
  }
}
