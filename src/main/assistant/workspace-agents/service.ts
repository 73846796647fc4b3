import { type FailedAnswer, untilAnswered } from '#main/programs/one-shot'
import type {
  WorkspaceAgentAnswer,
  WorkspaceAgentEvent,
  WorkspaceAgentMode,
  WorkspaceAgentRequest,
  WorkspaceAgentStatus,
  WorkspaceAgentView,
  WorkspaceReport,
} from '#shared/assistant'
import { stoppableQueues } from '#shared/base'
import { userMessage } from '#shared/platform'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { type BrainsDeps, SWITCHED_OFF, WorkspaceBrains } from './brains.ts'
import { notArrived, oneLine, type PaneAnswer, requestTurn, resultTurn } from './briefing.ts'
import { areSaid, shellCommand } from './commands.ts'
import { type DecisionAction, keepFiles, parseDecision } from './decision.ts'
import { type DeliveriesDeps, type DeliveryTarget, PaneDeliveries } from './deliveries.ts'
import { DelegatedJobs } from './jobs.ts'
import { WorkspaceLog } from './log.ts'
import { AgentRecords, type PendingPaneTask, type TaskAnswer } from './records.ts'
import { type RosterDeps, type RosterWorkspace, rosterOf, routablePanes } from './roster.ts'

export interface WorkspaceAgentsDeps
  extends Omit<BrainsDeps, 'records'>,
    Pick<DeliveriesDeps, 'submit' | 'willContinue' | 'goesOn' | 'leavesWork' | 'unasked'>,
    RosterDeps {
  /** See `untilAnswered`. */
  choices(): string
  /** Nothing for one that is gone or in the archive. */
  workspace(id: string): Promise<RosterWorkspace | undefined>
  awaitsAnswer(paneId: string): boolean
  /** The turn that was under way in the pane when the last run ended goes on in this one. */
  outlived(paneId: string): boolean
  /** That turn has ended with the last run, and goes on if the user wants it. */
  isOffered(paneId: string): boolean
  /** Answers the id of a new pane behind the present ones. */
  createPane(workspaceId: string, action: DecisionAction & { kind: 'new' }): Promise<string | undefined>
  emit(event: WorkspaceAgentEvent): void
  /** Answers a spoken request aloud. */
  speak(reply: string): void
  report(report: WorkspaceReport): void
}

/** A task of the global agent. */
interface DelegatedTask {
  requestId: string
  workspaceId: string
  text: string
  /** The human's own words, when the task was made of what an agent had answered. */
  said?: string
}

/** What a turn is about. */
interface Turn {
  workspaceId: string
  /** What the human asked for; empty for the answer of a pane. */
  request: string
  requestId?: string
  /** The id of the log's entry with the request from which all this came. */
  origin?: string
  /** The human said it, and hears the reply. */
  spoken?: boolean
  /** Is retold to the global agent. */
  result?: TaskAnswer
  signal: AbortSignal
}

const GONE = 'Воркспейс больше недоступен'
const CLOSED = 'Приложение закрыто до ответа'
const STOPPED = 'Агент воркспейса остановлен'
const SINCE_STOPPED = 'вы остановили YeltoAgent'
const ASKS_FIRST = 'терминал сначала ждёт вашего ответа'
const TOO_LATE = 'отозвать не успел: терминал уже получил задачу. Агента останавливает там Esc, команду — Ctrl+C'
const NOT_SAID = 'такой команды вы не давали — не отправил'
const LOST_MS = 7 * 86_400_000

/**
 * The dispatchers of all workspaces. Each hands its human's tasks to the panes that fit, and tells what came of them;
 * it never works on a task itself.
 */
export class WorkspaceAgents {
  private readonly records: AgentRecords
  private readonly log: WorkspaceLog
  private readonly jobs: DelegatedJobs
  private readonly brains: WorkspaceBrains
  readonly deliveries: PaneDeliveries
  /** A workspace thinks about one thing at a time, and never holds up another one. */
  private readonly turns = stoppableQueues()
  /** The global agent's tasks that go on since the last run. */
  private readonly resumed: ReadonlySet<string>
  private isDisposed = false

  constructor(private readonly deps: WorkspaceAgentsDeps) {
    const mayGoOn = (paneId: string) => deps.outlived(paneId) || deps.isOffered(paneId)
    this.records = new AgentRecords(deps.dir, deps.clock, mayGoOn)
    this.log = new WorkspaceLog(this.records, deps.emit)
    this.jobs = new DelegatedJobs(
      this.records.news,
      () => this.records.persist(),
      (report) => deps.report({ ...report, ...(this.deliveries.asksAbout(report.requestId) && { asks: true }) }),
    )
    this.brains = new WorkspaceBrains({ ...deps, records: this.records })
    this.deliveries = new PaneDeliveries({
      ...deps,
      records: this.records,
      log: this.log,
      jobs: this.jobs,
      answered: (...answer) => this.takeAnswer(...answer),
    })
    this.resumed = this.resumeJobs()
  }

  private resumeJobs(): Set<string> {
    const resumed = new Set<string>()
    for (const [paneId, tasks] of this.records.pending) {
      if (this.deps.isOffered(paneId)) {
        // The turns of the tasks before the last one were over when that was typed.
        const underWay = tasks.slice(-1)
        for (const task of underWay) task.cutOff ??= CLOSED
        this.records.pending.set(paneId, underWay)
        continue
      }
      for (const { requestId, workspaceId, cutOff } of this.deps.outlived(paneId) ? tasks : []) {
        if (!requestId || cutOff) continue
        this.jobs.resume(requestId, workspaceId)
        resumed.add(requestId)
      }
    }
    const answers = [...this.records.unreported]
    this.records.unreported.clear()
    if (answers.length > 0) this.records.persist()
    for (const { paneId, task, answer } of answers) {
      this.jobs.resume(task.requestId, task.workspaceId)
      if (task.requestId) resumed.add(task.requestId)
      this.takeAnswer(paneId, task, answer, true)
    }
    for (const [requestId, { workspaceId }] of this.records.news) {
      if (resumed.has(requestId) || this.deliveries.mayGoOn(requestId)) continue
      // Of the rest nobody knows any more.
      this.jobs.resume(requestId, workspaceId)
      resumed.add(requestId)
      void this.enqueue(workspaceId, () => Promise.reject(new Error(CLOSED)), requestId)
    }
    return resumed
  }

  /** The global agent's task has gone on beyond the end of the last run: its report comes in this one. */
  hasResumed(requestId: string): boolean {
    return this.resumed.has(requestId)
  }

  status(workspaceId: string): WorkspaceAgentStatus {
    const { mode, sessionStarted, codexHistory } = this.records.of(workspaceId)
    const { running, waiting: queued } = this.turns.stateOf(workspaceId)
    const { engine, model, effort } = this.deps.settings()
    return {
      mode,
      busy: running || queued > 0,
      queued,
      waits: this.answersIn(workspaceId).length > 0,
      engine,
      model,
      effort,
      hasSession: sessionStarted || codexHistory.length > 0,
    }
  }

  view(workspaceId: string): WorkspaceAgentView {
    return { workspaceId, ...this.status(workspaceId), log: this.records.of(workspaceId).log }
  }

  async submit({ workspaceId, text, source = 'text' }: WorkspaceAgentRequest): Promise<WorkspaceAgentAnswer> {
    const request = text.trim()
    if (!request) return { error: 'пустой запрос', code: 'invalid' }
    if (!this.deps.settings().enabled) return { error: SWITCHED_OFF, code: 'invalid' }
    try {
      if (!(await this.deps.workspace(workspaceId))) return { error: 'воркспейс не найден', code: 'invalid' }
    } catch (error) {
      return { error: userMessage(error), code: 'internal' }
    }
    this.take({ workspaceId, request, spoken: source === 'voice' }, { source })
    return { ok: true }
  }

  private take(
    turn: Pick<Turn, 'workspaceId' | 'request' | 'requestId' | 'spoken'>,
    how: { source: 'text' | 'voice'; isHearsay?: true },
  ) {
    const { workspaceId, request, requestId } = turn
    const { id: origin } = this.log.add(workspaceId, { kind: 'user', text: request, ...how })
    const { unheard } = this.records.of(workspaceId)
    this.records.change(workspaceId, { unheard: [...unheard, origin] })
    const ended = this.enqueue(workspaceId, (signal) => this.runRequest({ ...turn, origin, signal }), requestId)
    void ended.then(() => this.hear(workspaceId, origin))
  }

  private hear(workspaceId: string, entryId: string) {
    // What ends with the application has not been answered. The workspace may be gone.
    if (this.isDisposed || !this.records.has(workspaceId)) return
    const unheard = this.records.of(workspaceId).unheard.filter((id) => id !== entryId)
    this.records.change(workspaceId, { unheard })
  }

  /** Its report comes exactly once. */
  async delegate({ requestId, workspaceId, text, said }: DelegatedTask): Promise<{ error?: string }> {
    if (!this.deps.settings().enabled) return { error: SWITCHED_OFF }
    if (!requestId || !text.trim() || !(await this.deps.workspace(workspaceId)))
      return { error: 'Некорректная задача воркспейсу' }
    if (this.jobs.has(requestId)) return {}
    this.jobs.begin(requestId, workspaceId, said)
    const turn = { workspaceId, request: text, requestId }
    this.take(turn, { source: 'text', ...(said !== undefined && { isHearsay: true }) })
    return {}
  }

  setMode(workspaceId: string, mode: WorkspaceAgentMode): WorkspaceAgentStatus {
    if (mode !== this.records.of(workspaceId).mode) {
      this.records.change(workspaceId, { mode })
      if (!this.turns.stateOf(workspaceId).running) this.brains.close(workspaceId)
      const text =
        mode === 'agent'
          ? 'Режим «через агента»: своя сессия — ваши запросы и ответы терминалов'
          : 'Режим «терминалы»: без истории — каждый запрос вместе с сутью открытых терминалов'
      this.log.add(workspaceId, { kind: 'note', text })
    }
    return this.tellStatus(workspaceId)
  }

  /** Tasks that panes have already got stay with them. Nothing follows from their answers any more. */
  cancel(workspaceId: string, { quiet = false } = {}): void {
    const isThinking = this.isThinking(workspaceId)
    this.stopTurns(workspaceId)
    this.deliveries.stopTasksOf(workspaceId)
    this.jobs.finishAll(workspaceId, STOPPED, (requestId) => this.deliveries.isInPane(requestId))
    if (isThinking && !quiet) this.log.add(workspaceId, { kind: 'note', text: 'остановлено' })
    this.tellStatus(workspaceId)
  }

  /** The user has forbidden to ask a model: nobody thinks any more in these workspaces. */
  switchOff(workspaceIds: Iterable<string>): void {
    for (const id of workspaceIds) if (this.isThinking(id)) this.cancel(id)
  }

  /** Or will do so once a model can be asked. */
  private isThinking(workspaceId: string): boolean {
    const { running, waiting } = this.turns.stateOf(workspaceId)
    return running || waiting > 0 || this.answersIn(workspaceId).length > 0
  }

  private answersIn(workspaceId: string): TaskAnswer[] {
    return [...this.records.unreported].filter(({ task }) => task.workspaceId === workspaceId)
  }

  private stopTurns(workspaceId: string) {
    this.turns.stop(workspaceId)
    for (const result of this.answersIn(workspaceId)) this.settle(result)
  }

  /** The old session stays with its program, and is not continued any more. */
  reset(workspaceId: string): WorkspaceAgentStatus {
    this.cancel(workspaceId, { quiet: true })
    this.jobs.finishAll(workspaceId, STOPPED)
    this.records.reset(workspaceId)
    this.deliveries.forgetTasksOf(workspaceId)
    const status = this.status(workspaceId)
    this.deps.emit({ workspaceId, status, reset: true })
    this.log.add(workspaceId, { kind: 'note', text: 'Новая сессия YeltoAgent' })
    return status
  }

  /** The workspace has been deleted, and what was said to its agent goes too. */
  forget(workspaceId: string): void {
    this.stopTurns(workspaceId)
    this.jobs.finishAll(workspaceId, GONE)
    this.deliveries.forgetTasksOf(workspaceId)
    this.brains.close(workspaceId)
    this.records.forget(workspaceId)
  }

  /** Forgets workspaces that must have been deleted unseen. A damaged file may have cost the user his list for a while. */
  forgetLost(workspaces: Pick<ReadonlySet<string>, 'has'>): void {
    const resting = this.records.restingSince(this.deps.clock.now() - LOST_MS)
    for (const id of resting) if (!workspaces.has(id)) this.forget(id)
  }

  warm(workspaceId: string): void {
    void this.brains.warm(workspaceId, () => !this.turns.stateOf(workspaceId).running && !this.isDisposed)
  }

  async dispose(): Promise<void> {
    this.isDisposed = true
    this.jobs.close()
    this.turns.close()
    this.brains.closeAll()
    await this.records.flush()
  }

  private tellStatus(workspaceId: string): WorkspaceAgentStatus {
    const status = this.status(workspaceId)
    this.deps.emit({ workspaceId, status })
    return status
  }

  /** `requestId`: the turn is a part of that task, which ends with it, also when it is stopped before it begins. */
  private enqueue(workspaceId: string, job: (signal: AbortSignal) => Promise<void>, requestId?: string) {
    let error: string | undefined = STOPPED
    const ended = this.turns.run(workspaceId, async (signal) => {
      this.tellStatus(workspaceId)
      const failure = await job(signal).then(() => undefined, userMessage)
      if (signal.aborted) return
      error = failure
      if (error && !requestId) this.log.add(workspaceId, { kind: 'error', text: error })
    })
    this.tellStatus(workspaceId)
    return ended.then(() => {
      this.jobs.finish(requestId, { error })
      this.tellStatus(workspaceId)
    })
  }

  /** `report` is for the one who gave the task, unless he can do something about the failure itself. */
  private tellFailure({ workspaceId, requestId, signal }: Turn, { error, failure }: FailedAnswer, report: string) {
    if (signal.aborted) return
    this.log.add(workspaceId, { kind: 'error', text: error })
    if (requestId) throw new Error(failure ? error : report)
  }

  private async runRequest(turn: Turn): Promise<void> {
    const { workspaceId, request, signal } = turn
    const workspace = await this.deps.workspace(workspaceId)
    if (!workspace) throw new Error(GONE)
    const stateless = this.records.of(workspaceId).mode === 'terminals'
    const roster = await this.roster(workspace, stateless)
    const message = requestTurn(request, workspace.name, roster)
    const answer = await this.brains.ask(workspaceId, message, stateless, signal)
    if (answer.ok) await this.apply(turn, answer.text)
    else this.tellFailure(turn, answer, 'Агент воркспейса не ответил')
  }

  /** Answers the failure when the brain could not be asked and nobody gets a report that tells of it. */
  private async runResult(turn: Turn, result: PaneAnswer): Promise<FailedAnswer | undefined> {
    const { workspaceId, requestId, signal } = turn
    const workspace = await this.deps.workspace(workspaceId)
    if (!workspace) throw new Error(GONE)
    try {
      // What the human has told the panes himself since then stands nowhere else.
      const roster = await this.roster(workspace, result.isLate === true)
      const answer = await this.brains.ask(workspaceId, resultTurn(result, roster), false, signal)
      if (answer.ok) await this.apply(turn, answer.text)
      else if (!requestId) return answer
      else this.tellFailure(turn, answer, 'Агент воркспейса не смог подготовить отчёт')
      return undefined
    } catch (error) {
      // Who gave the task must not give it again only because nobody could retell the answer.
      if (!signal.aborted) this.jobs.note(requestId, { summary: `«${result.title}» ответил: ${result.answer}` })
      throw error
    }
  }

  /** `isLate`: it came before the last end of the application. */
  private takeAnswer(paneId: string, pending: PendingPaneTask, answer: string, isLate = false) {
    // The log shows the answer all the same.
    if (!this.deps.settings().enabled) return this.jobs.finish(pending.requestId, { error: SWITCHED_OFF })
    const result = { paneId, task: pending, answer }
    this.records.unreported.add(result)
    void this.retell(result, isLate).then(() => this.settle(result))
  }

  private retell(result: TaskAnswer, wasLate: boolean): Promise<void> {
    const { paneId, task: pending, answer } = result
    const { workspaceId, requestId, origin, task, title, isStopped, laterAnswers, asks: hasAsked, reply } = pending
    const isLater = laterAnswers !== undefined && !hasAsked
    const isDelegated = requestId !== undefined
    const about = { paneId, title, task, answer, isStopped, isLater, hasAsked, reply, isDelegated }
    return untilAnswered({
      ask: async (isAgain) => {
        const isLate = wasLate || isAgain
        const isUnfinished = this.deliveries.isUnfinished(paneId)
        const told = { ...about, isUnfinished, isLate }
        let failure: FailedAnswer | undefined
        const run = async (signal: AbortSignal) => {
          failure = await this.runResult({ workspaceId, request: '', requestId, origin, result, signal }, told)
        }
        await this.enqueue(workspaceId, run, requestId)
        return failure
      },
      tell: (text) => this.log.add(workspaceId, { kind: 'error', text }),
      choices: this.deps.choices,
      clock: this.deps.clock,
      signal: this.turns.signalOf(workspaceId),
    })
  }

  private settle(result: TaskAnswer | undefined) {
    // What ends with the application is retold after the next start.
    if (!result || this.isDisposed || !this.records.unreported.delete(result)) return
    this.records.persist()
    this.tellStatus(result.task.workspaceId)
  }

  private async roster(workspace: RosterWorkspace, withEssence: boolean): Promise<string[]> {
    const panes = await rosterOf(workspace, withEssence, this.deps, (paneId) => this.deliveries.lastTask(paneId))
    return [...panes, ...notArrived(this.records.of(workspace.id).log)]
  }

  private async apply(
    { workspaceId, request, requestId, origin, spoken, result, signal }: Turn,
    answer: string,
  ): Promise<void> {
    const workspace = await this.deps.workspace(workspaceId)
    if (!workspace || signal.aborted) return
    const decision = parseDecision(answer, new Set(routablePanes(workspace.panes).map(({ id }) => id)))
    if (!decision) {
      console.warn('[YeltoAgent/ws] ответ не JSON:', answer.slice(0, 300))
      this.log.add(workspaceId, { kind: 'error', text: 'YeltoAgent ответил не по формату — повторите запрос.' })
      if (requestId) throw new Error('Агент воркспейса ответил не по формату')
      return
    }
    const asks = decision.asks && result
    // Its pane may be closed by now.
    if (asks && workspace.panes.some(({ id }) => id === result.paneId)) this.deliveries.awaitReply(result)
    const obstacle = result?.task.isStopped ? SINCE_STOPPED : asks && ASKS_FIRST
    const { reply, actions, dropped } =
      obstacle && decision.actions.length > 0 ? { ...decision, actions: [], dropped: [obstacle] } : decision
    // While a request is on its way to panes, their answers are the report.
    if (!request || actions.length === 0) this.jobs.note(requestId, { summary: reply })
    this.jobs.note(requestId, { error: dropped.join('; ') })
    this.settle(result)
    if (reply) {
      this.log.add(workspaceId, { kind: 'reply', text: reply })
      if (spoken) this.deps.speak(reply)
    }
    for (const reason of dropped) this.log.add(workspaceId, { kind: 'note', text: `не отправил: ${reason}` })
    // What a pane has answered takes nothing back.
    for (const id of request ? decision.recall : [])
      if (!this.deliveries.recall(id)) this.log.add(workspaceId, { kind: 'note', text: TOO_LATE })
    if (request && !reply && actions.length + dropped.length === 0) {
      this.log.add(workspaceId, { kind: 'note', text: 'YeltoAgent никому ничего не отправил — уточните запрос' })
    }

    const agents = new Map(workspace.panes.map(({ id, agent }) => [id, agent]))
    const isCommand = (action: DecisionAction) =>
      shellCommand(action.text, action.kind === 'new' ? action.agent : agents.get(action.paneId)) !== undefined
    for (const action of keepFiles(actions, request, isCommand)) {
      if (signal.aborted) return
      const target = await this.target(workspace, action, request, requestId)
      if (typeof target === 'string') {
        this.jobs.note(requestId, { error: target })
        continue
      }
      this.jobs.grow(requestId)
      void this.deliveries.deliver(workspaceId, target, action.text, signal, { requestId, origin })
    }
  }

  /** Or why there is none. */
  private async target(
    workspace: RosterWorkspace,
    action: DecisionAction,
    request: string,
    requestId?: string,
  ): Promise<DeliveryTarget | string> {
    const told = this.jobs.saidFor(requestId)
    // The human has just asked for it.
    const isOrdered = request !== '' && told === undefined
    const mayRun = (agent: string) => isOrdered || this.isSaid(workspace.id, action.text, agent, told)
    if (action.kind === 'new') {
      if (mayRun(action.agent)) return this.newPane(workspace.id, action)
      const refusal = `«${oneLine(action.text, 80)}»: ${NOT_SAID}`
      this.log.add(workspace.id, { kind: 'note', text: refusal })
      return refusal
    }
    const pane = workspace.panes.find(({ id }) => id === action.paneId)
    if (!pane) return 'Терминала больше нет'
    const { id: paneId, agent } = pane
    const title = pane.title || agent
    const isAsking = this.deps.awaitsAnswer(paneId)
    if (!isAsking && mayRun(agent)) return { paneId, title, agent, created: false }
    const error = isAsking ? 'терминал ждёт вашего ответа — задачу не отправил' : NOT_SAID
    this.log.add(workspace.id, {
      kind: 'route',
      paneId,
      title,
      agent,
      text: oneLine(action.text, 280),
      state: 'failed',
      error,
    })
    return `«${title}»: ${error}`
  }

  /**
   * The answer of a pane may hold strangers' words, and a shell runs whatever it gets: only what the human has given goes on.
   * `told`: what he has said elsewhere.
   */
  private isSaid(workspaceId: string, text: string, agent: string, told = ''): boolean {
    const { log } = this.records.of(workspaceId)
    const said = log.flatMap((entry) => (entry.kind === 'user' && !entry.isHearsay ? entry.text : []))
    return areSaid(text, agent, [told, ...said])
  }

  private async newPane(workspaceId: string, action: DecisionAction & { kind: 'new' }) {
    const { agent, title = HARNESS_CAPS[agent].short } = action
    let reason = ''
    try {
      const paneId = await this.deps.createPane(workspaceId, action)
      if (paneId) return { paneId, title, agent, created: true }
    } catch (error) {
      reason = `: ${userMessage(error)}`
    }
    const text = `не удалось поднять терминал${reason}`
    this.log.add(workspaceId, { kind: 'error', text })
    return text
  }
}
