// Brings tasks into panes, one at a time, and ties each answer to the task that it answers.

import { type Clock, pause } from '#main/base/timing'
import { BROKE_OFF, LIMIT_REACHED, type TurnEnd } from '#main/programs/harness'
import type { PaneHands } from '#main/programs/pane-hands'
import type { WorkspaceAgentEntry } from '#shared/assistant'
import { cut, serialQueues } from '#shared/base'
import { userMessage } from '#shared/platform'
import { type AgentStatus, isContinuation } from '#shared/programs/harness'
import { oneLine } from './briefing.ts'
import type { DelegatedJobs } from './jobs.ts'
import type { WorkspaceLog } from './log.ts'
import { type AgentRecords, outcomeFor, type PendingPaneTask, type TaskAnswer } from './records.ts'

/** How long a task waits for the human whom its pane asks. */
const ASKS_MAX_MS = 30 * 60_000
const HOLD_MS = 15_000
const HOLD_POLL_MS = 250
const PENDING_TTL_MS = 3 * 60 * 60_000
const IDLE_MIN_AFTER_SEND_MS = 5000
const IDLE_GRACE_MS = 20_000
const RESULT = 1200
/** Of a task, its beginning and its end each. */
const SHOWN = 280
/** How long a pane that is started anew has to go on with its task before that counts as ended. */
const GO_ON_MS = 2 * 60_000
const GO_ON_POLL_MS = 500
/** What works in the background may begin turns for days: a timer, or a watch on a log. */
const MOST_LATER_ANSWERS = 5
/** Such as "/clear" or "/compact": the program answers few of them. */
const PROGRAM_COMMAND = /^\/[\w:-]+(?:\s|$)/
const CLOSED = 'Терминал закрыт до ответа'
const OVERTAKEN = 'там уже другой запрос, итога работы в фоне больше не жду'
const RECALLED = 'вы отозвали задачу'
const ASKS = 'спрашивает вас — ответьте ему там, и я отправлю задачу'
/** For a failure without a word, which must not pass for a delivery. */
const NOT_TAKEN = 'терминал не принял текст'
const GOES_ON = '. После сброса лимита он может продолжить сам: загляните в него, прежде чем давать задачу снова'
const TURN_ENDS: Record<TurnEnd, string> = {
  stopped: 'ход терминала прерван',
  lost: 'ход терминала прерван',
  failed: 'ход терминала оборвался ошибкой',
  silent: 'терминал закончил ход без ответа',
}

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
  statusOf(paneId: string): AgentStatus | undefined
  /** Why the pane's last turn has failed. */
  failureOf(paneId: string): string | undefined
  /** The pane's turn lost the network, and goes on when that is back. */
  willContinue(paneId: string): boolean
  /** The end of its process has cut off the pane's turn, which goes on in the next one. */
  goesOn(paneId: string): boolean
  /** A command or a timer of the pane's agent works on after its turn, and can begin the next one. */
  leavesWork(paneId: string): boolean
  /** A limit has stopped the pane's turn, which goes on by itself later. */
  awaitsReset(paneId: string): boolean
  submit: PaneHands['submit']
  /** A pane has answered; the task is none that only the user waits for. */
  answered(paneId: string, task: PendingPaneTask, answer: string): void
  /** A job that was reported with a question to the human waits for him no longer. `goesOn`: it will be reported anew. */
  unasked(requestId: string, goesOn: boolean): void
}

export class PaneDeliveries {
  private readonly typing = serialQueues()
  /** By pane: what is being delivered there, and what ends that when the pane is closed. It may wait all night. */
  private readonly underWay = new Map<string, { text: string; closed: AbortController }>()
  /** By the id of its log entry: takes back a text that no pane has got yet. */
  private readonly recalls = new Map<string, AbortController>()
  private readonly idleChecks = new Map<string, { cancel(): void }>()
  private readonly lastSent = new Map<string, string>()

  constructor(private readonly deps: DeliveriesDeps) {}

  lastTask(paneId: string): string | undefined {
    return this.lastSent.get(paneId)
  }

  /** A pane works on a part of the global agent's task. */
  isInPane(requestId: string): boolean {
    return [...this.deps.records.pending.values()].flat().some((task) => task.requestId === requestId && !task.cutOff)
  }

  /** A part of it has broken off, and its pane may go on with it. */
  mayGoOn(requestId: string): boolean {
    return this.partsOf(requestId).some(({ task }) => task.cutOff)
  }

  async deliver(
    workspaceId: string,
    target: DeliveryTarget,
    text: string,
    signal: AbortSignal,
    { requestId, origin }: Pick<PendingPaneTask, 'requestId' | 'origin'>,
  ): Promise<void> {
    const { records, log, jobs, clock } = this.deps
    const { paneId, title, agent, created } = target
    const record = records.of(workspaceId)
    const line = oneLine(text, text.length)
    const rest = line.slice(SHOWN - 1)
    const route = log.add(workspaceId, {
      kind: 'route',
      paneId,
      title,
      agent,
      text: cut(line, SHOWN),
      ...(rest.length > 1 && { end: rest.slice(-SHOWN).toWellFormed() }),
      state: 'sending',
      ...(created && { created }),
      origin,
    })
    const recall = new AbortController()
    this.recalls.set(route.id, recall)
    // Its turn to be typed may be hours away.
    const withdrawn = { ...route, state: 'failed', error: RECALLED } as const
    recall.signal.addEventListener('abort', () => log.put(workspaceId, withdrawn))
    await this.typing.run(paneId, async () => {
      const at = clock.now()
      const notes: WorkspaceAgentEntry[] = []
      const error = await this.type(paneId, text, AbortSignal.any([signal, recall.signal]), () => {
        notes.push(log.add(workspaceId, { kind: 'note', text: `«${title}» ${ASKS}`, promisedTo: title }))
      }).catch((failure) => userMessage(failure) || NOT_TAKEN)
      this.recalls.delete(route.id)
      // A workspace that was deleted meanwhile must leave nothing behind.
      if (records.of(workspaceId) === record) {
        log.put(workspaceId, { ...route, ...(error ? { state: 'failed', error } : { state: 'delivered' }) })
        for (const note of notes) log.put(workspaceId, outcomeFor(note, title, error))
      }
      if (error) return jobs.finish(requestId, { error, title })
      const task = oneLine(text, 300)
      this.lastSent.set(paneId, task)
      if (agent === 'shell') {
        const summary = `Команда отправлена в терминал «${title}»; его вывод YeltoAgent не читает.`
        return jobs.finish(requestId, { summary })
      }
      const sent: PendingPaneTask = { workspaceId, task, title, origin, at, sentAt: clock.now(), delivered: true }
      if (requestId) sent.requestId = requestId
      // The pane had taken it already.
      if (signal.aborted) sent.isStopped = true
      records.pending.set(paneId, [...(records.pending.get(paneId) ?? []), sent])
      records.persist()
      await this.holdUntilStarted(paneId, sent)
      if (this.hasNoTurn(paneId, sent)) this.endCommand(paneId, sent)
    })
  }

  /** False when the pane has got it already. */
  recall(entryId: string): boolean {
    this.recalls.get(entryId)?.abort(RECALLED)
    return this.recalls.has(entryId)
  }

  /** `endedAt`, `startedAt`: of the turn that brought the answer. */
  onCompletion(paneId: string, text: string, endedAt = 0, startedAt = 0): void {
    const { records, log, jobs, clock } = this.deps
    const answer = text.trim()
    let head = this.head(paneId)
    // A later task was typed when the earlier one's turn was over. The last one's turn may take as long as it likes.
    const isFollowed = () => (records.pending.get(paneId)?.length ?? 0) > 1
    while (head && isFollowed() && clock.now() - head.sentAt > PENDING_TTL_MS) {
      this.drop(paneId, head)
      if (records.has(head.workspaceId))
        log.add(head.workspaceId, { kind: 'note', text: `«${head.title}»: ответа так и не было` })
      jobs.finish(head.requestId, { error: 'Ответа от терминала не было', title: head.title })
      head = this.head(paneId)
    }
    const task = head ?? records.unfinished.get(paneId)
    // Whether the answer before was a question, the workspace's agent may still be thinking about.
    const untold = !task && [...records.unreported].findLast((result) => result.paneId === paneId)
    if (untold && answer) untold.since = answer
    if (!task || !answer || this.isBefore(task, endedAt) || this.isBefore(task, startedAt)) return
    this.endWaiting(paneId, !head)
    if (head) this.drop(paneId, head)
    if (!records.has(task.workspaceId)) return
    if (head) this.takeUp(head)
    else jobs.resume(task.requestId, task.workspaceId)
    const { laterAnswers = 0 } = task
    if (laterAnswers < MOST_LATER_ANSWERS && !task.isOvertaken && this.deps.leavesWork(paneId))
      records.unfinished.set(paneId, { ...task, asks: undefined, laterAnswers: laterAnswers + 1 })
    log.add(task.workspaceId, { kind: 'result', paneId, title: task.title, text: cut(answer, RESULT) })
    if (task.requestId || records.of(task.workspaceId).mode === 'agent') this.deps.answered(paneId, task, answer)
  }

  /** Something of the task that the pane has answered goes on in the background. */
  isUnfinished(paneId: string): boolean {
    const task = this.deps.records.unfinished.get(paneId)
    return task !== undefined && !task.asks
  }

  /** The pane's answer was a question to the human, who may take his time. */
  awaitReply({ paneId, task, since }: TaskAnswer): void {
    const { records } = this.deps
    records.unfinished.set(paneId, { ...task, asks: true, reply: undefined, isOvertaken: undefined })
    records.persist()
    if (since && !this.head(paneId)) this.onCompletion(paneId, since)
  }

  /** A pane that has got a part of that task waits for the human's answer. */
  asksAbout(requestId: string): boolean {
    return [...this.deps.records.unfinished.values()].some((task) => task.asks && task.requestId === requestId)
  }

  /** What still comes of it is no longer a part of the task. */
  private endWaiting(paneId: string, goesOn = false) {
    const { records, unasked } = this.deps
    const { asks, requestId } = records.unfinished.get(paneId) ?? {}
    if (records.unfinished.delete(paneId)) records.persist()
    if (asks && requestId && !this.asksAbout(requestId)) unasked(requestId, goesOn)
  }

  /**
   * The pane's turn brought no answer: its next one must not be taken for this task's. After a failure the pane may go on
   * with it, at once or after days, in another account or program.
   */
  onTurnEnded(paneId: string, end: TurnEnd): void {
    const { records, log, jobs, clock } = this.deps
    const head = this.head(paneId)
    if (!head || head.cutOff) return
    if (end === 'silent' && PROGRAM_COMMAND.test(head.task)) {
      this.endCommand(paneId, head)
      return
    }
    const failure = end === 'failed' && this.deps.failureOf(paneId)
    const goesOn = failure === LIMIT_REACHED ? GOES_ON : ''
    const reason = TURN_ENDS[end] + (failure && failure !== BROKE_OFF ? `: ${failure}${goesOn}` : '')
    if (end === 'failed' && records.pending.get(paneId)?.length === 1) {
      Object.assign(head, { cutOff: reason, sentAt: clock.now() })
      records.persist()
    } else this.giveUp(paneId, head, reason)
    if (records.has(head.workspaceId)) log.add(head.workspaceId, { kind: 'note', text: `«${head.title}»: ${reason}` })
    jobs.finish(head.requestId, { error: reason, title: head.title })
  }

  /** Whether the pane's next answers belong to a task depends on what else it gets to do. */
  heedsPrompts(paneId: string): boolean {
    return this.head(paneId) !== undefined || this.deps.records.unfinished.has(paneId)
  }

  /** The pane has got this to do. It may be only to go on with what had broken off. */
  onPrompt(paneId: string, text: string): void {
    const { records, log } = this.deps
    const head = this.head(paneId)
    // A task that is just being delivered is one of its own, whatever it says.
    const isTask = this.underWay.get(paneId)?.text === text
    const goesOn = !isTask && isContinuation(text)
    const waited = records.unfinished.get(paneId)
    if (waited?.asks && !isTask) {
      waited.reply = oneLine(text, 300)
      records.persist()
    } else if (!goesOn) {
      // The workspace's agent may have said that it waits, and knows itself what it has sent since.
      if (waited && !isTask) log.add(waited.workspaceId, { kind: 'note', text: `«${waited.title}»: ${OVERTAKEN}` })
      this.endWaiting(paneId)
      if (head) head.isOvertaken = true
    }
    if (!head?.cutOff) return
    if (goesOn) this.takeUp(head)
    else this.giveUp(paneId, head, head.cutOff)
  }

  private takeUp(task: PendingPaneTask) {
    if (!task.cutOff) return
    const { jobs, records, goesOn } = this.deps
    const { requestId, workspaceId, title, cutOff, othersLost = [] } = task
    jobs.resume(requestId, workspaceId, { error: cutOff, title })
    task.cutOff = undefined
    records.persist()
    // What the pane answers must not pass for the whole job.
    for (const lost of othersLost) jobs.note(requestId, lost)
    for (const { paneId, task: other } of this.partsOf(requestId)) {
      if (!other.cutOff) continue
      if (goesOn(paneId)) {
        jobs.grow(requestId)
        void this.holdUntilContinued(paneId, other)
      } else jobs.note(requestId, { error: other.cutOff, title: other.title })
    }
  }

  /** Nobody goes on with the task. Whatever else comes of its job is not all of it. */
  private giveUp(paneId: string, task: PendingPaneTask, reason: string) {
    const lost = { error: reason, title: task.title }
    this.drop(paneId, task)
    const others = this.partsOf(task.requestId)
    for (const other of others) other.task.othersLost = [...(other.task.othersLost ?? []), lost]
    if (task.requestId && !this.mayGoOn(task.requestId))
      this.deps.jobs.conclude(task.requestId, [...(task.othersLost ?? []), lost])
  }

  /** What panes have got of a job of the global agent. */
  private partsOf(requestId: string | undefined) {
    const all = [...this.deps.records.pending].flatMap(([paneId, tasks]) => tasks.map((task) => ({ paneId, task })))
    return all.filter(({ task }) => requestId !== undefined && task.requestId === requestId)
  }

  /** For programs that report no end of a turn. */
  onPaneIdle(paneId: string): void {
    const { clock, statusOf, willContinue } = this.deps
    const head = this.head(paneId)
    if (!head || clock.now() - head.sentAt < IDLE_MIN_AFTER_SEND_MS) return
    this.idleChecks.get(paneId)?.cancel()
    const check = clock.after(IDLE_GRACE_MS, () => {
      this.idleChecks.delete(paneId)
      if (this.head(paneId) === head && statusOf(paneId) === 'idle' && !willContinue(paneId))
        this.onTurnEnded(paneId, 'silent')
    })
    this.idleChecks.set(paneId, check)
  }

  /** Nothing can be typed into the pane any more. */
  closePane(paneId: string): void {
    this.underWay.get(paneId)?.closed.abort()
    this.forgetPane(paneId, true)
  }

  /**
   * The pane's process has ended. What waits for the pane goes to the next one: it may only have been renewed. So it may go
   * on with what had broken off, unless that is not wanted any more.
   */
  forgetPane(paneId: string, isForGood = false): void {
    this.idleChecks.get(paneId)?.cancel()
    this.idleChecks.delete(paneId)
    this.lastSent.delete(paneId)
    // The next process has the same conversation, and the question in it.
    if (isForGood || this.isUnfinished(paneId)) this.endWaiting(paneId)
    const tasks = this.deps.records.pending.get(paneId) ?? []
    const goesOn = !isForGood && tasks.length === 1 && this.deps.goesOn(paneId)
    for (const task of tasks) {
      if (goesOn && !task.cutOff) {
        void this.holdUntilContinued(paneId, task)
        continue
      }
      if (isForGood || !task.cutOff) this.giveUp(paneId, task, task.cutOff ?? CLOSED)
      if (!task.cutOff) this.deps.jobs.finish(task.requestId, { error: CLOSED, title: task.title })
    }
  }

  /** Panes finish what they have got, and whatever was to follow it does not come any more. */
  stopTasksOf(workspaceId: string): void {
    const { records } = this.deps
    const tasks = [...[...records.pending.values()].flat(), ...records.unfinished.values()]
    for (const task of tasks) if (task.workspaceId === workspaceId) task.isStopped = true
    records.persist()
  }

  forgetTasksOf(workspaceId: string): void {
    for (const [paneId, tasks] of [...this.deps.records.pending])
      if (tasks.some((task) => task.workspaceId === workspaceId)) this.forgetPane(paneId, true)
    for (const [paneId, task] of this.deps.records.unfinished)
      if (task.workspaceId === workspaceId) this.endWaiting(paneId)
  }

  private head(paneId: string): PendingPaneTask | undefined {
    return this.deps.records.pending.get(paneId)?.[0]
  }

  private isPending(paneId: string, task: PendingPaneTask): boolean {
    return this.deps.records.pending.get(paneId)?.includes(task) === true
  }

  private isBefore({ sentAt }: PendingPaneTask, time: number): boolean {
    return time > 0 && time < sentAt
  }

  private drop(paneId: string, task: PendingPaneTask) {
    const { records } = this.deps
    const left = (records.pending.get(paneId) ?? []).filter((other) => other !== task)
    if (left.length > 0) records.pending.set(paneId, left)
    else records.pending.delete(paneId)
    records.persist()
  }

  /** Answers why the pane did not get the text. */
  private async type(paneId: string, text: string, stop: AbortSignal, onWait: () => void) {
    const { submit, awaitsReset, willContinue } = this.deps
    const closed = new AbortController()
    this.underWay.set(paneId, { text, closed })
    try {
      const answer = await submit(paneId, text, {
        signal: AbortSignal.any([stop, closed.signal]),
        afterTurn: true,
        goesOn: () => awaitsReset(paneId) || willContinue(paneId),
        wait: ASKS_MAX_MS,
        onWait,
      })
      if (answer.ok) return undefined
      if (stop.reason === RECALLED) return RECALLED
      return closed.signal.aborted ? 'терминал закрыт до отправки' : answer.reason
    } finally {
      this.underWay.delete(paneId)
    }
  }

  /** The task has failed only when the pane's next process does not go on with it. */
  private async holdUntilContinued(paneId: string, task: PendingPaneTask) {
    const { clock, goesOn, records, jobs } = this.deps
    Object.assign(task, { cutOff: task.cutOff ?? CLOSED, sentAt: clock.now() })
    records.persist()
    const isOpen = () => task.cutOff && this.isPending(paneId, task) && goesOn(paneId)
    for (let waited = 0; waited < GO_ON_MS && isOpen(); waited += GO_ON_POLL_MS) await pause(clock, GO_ON_POLL_MS)
    // Taken up, it has become a piece of work of its own.
    jobs.finish(task.requestId, { error: task.cutOff, title: task.title })
  }

  private hasNoTurn(paneId: string, task: PendingPaneTask): boolean {
    const { statusOf, failureOf } = this.deps
    // After a failed turn the pane waits for the human, but asks nothing.
    const isAtRest = (statusOf(paneId) ?? 'idle') === 'idle' || failureOf(paneId) !== undefined
    return PROGRAM_COMMAND.test(task.task) && isAtRest && !task.cutOff && this.isPending(paneId, task)
  }

  /** The pane's program has settled it by itself. Left to wait, it would be given the answer to the next task. */
  private endCommand(paneId: string, command: PendingPaneTask) {
    const { requestId, task, title } = command
    this.drop(paneId, command)
    this.deps.jobs.finish(requestId, {
      summary: `Команда «${task}» отправлена в терминал «${title}», ответа на неё нет.`,
    })
  }

  /** The next task for the pane must find it at work. */
  private async holdUntilStarted(paneId: string, task: PendingPaneTask) {
    const { clock, statusOf } = this.deps
    if (!statusOf(paneId) && !PROGRAM_COMMAND.test(task.task)) return
    for (let waited = 0; waited < HOLD_MS; waited += HOLD_POLL_MS) {
      if (statusOf(paneId) === 'working' || !this.isPending(paneId, task)) return
      await pause(clock, HOLD_POLL_MS)
    }
  }
}
