import type { Clock } from '#main/base/timing'
import type { Terminals } from '#main/programs/terminals'
import type { Events } from '#shared/base'
import {
  type AgentProvider,
  type AgentStatus,
  type AgentStatusEvent,
  failureText,
  type HarnessId,
  type HarnessSubject,
  programFailure,
} from '#shared/programs/harness'
import { STOP_KEYS } from '#shared/programs/terminals'
import type { HarnessEvents, TurnEnd } from '../events.ts'
import { type OpencodePost, type OpencodeVerdict, opencodeVerdict } from '../opencode-verdict.ts'
import { forgetReported, noteReported, paneHarness, setPaneHarness } from '../pane-harness.ts'
import type { PromptDelivery } from '../prompts/delivery.ts'
import { shownHarness } from '../prompts/readiness.ts'
import type { AutoContinue } from '../resume/auto-continue.ts'
import { codexFailureKind, type NetFailureKind } from '../screens/net-failure.ts'
import { opencodeAnswer, opencodeNames, opencodeTerminalTitle } from '../screens/opencode.ts'
import { screenOf } from '../screens/programs.ts'
import type { Rows } from '../screens/rows.ts'
import type { PaneTitles } from '../titles/pane-titles.ts'
import type { CompletedTurn } from '../transcripts/claude-transcript.ts'
import { ClaudeScreenStatus } from './claude-screen.ts'
import { HarnessScreenStatus, type ScreenAnswer } from './screen-status.ts'
import { type AgentStatuses, isOpenQuestion } from './statuses.ts'
import { BROKE_OFF, PROGRAM_LOST } from './stop-failure.ts'

/** A turn that breaks off within this time after Esc or Ctrl+C was stopped by that key. */
const STOP_KEY_MS = 10_000
/** A program that is ended breaks off its turn and is gone before this time is over, also on a busy machine. */
const ENDING_MS = 5000
/** An OpenCode that allows everything by itself has done so by then: mostly it takes a tenth of a second. */
const OWN_ANSWER_MS = 2000

export interface HarnessRuntimeDeps {
  clock: Clock
  statuses: AgentStatuses
  terminals: Pick<Terminals, 'has' | 'notePane'> & { mirror: Pick<Terminals['mirror'], 'rows' | 'scanOften'> }
  events: Pick<Events<HarnessEvents>, 'emit'>
  titles: Pick<PaneTitles, 'title' | 'opencodeSession'>
  prompts: Pick<PromptDelivery, 'noteAgentEvent'>
  autoContinue: Pick<AutoContinue, 'prompted' | 'completed' | 'failure' | 'waiting'>
  /** Has the pane go on in the session in which Claude Code works now, without a word to us. */
  noteUnheardSession(paneId: string): Promise<unknown>
  /** What it has answered there since then. */
  unheardAnswer(paneId: string, since: number): Promise<CompletedTurn | undefined>
  claudeAnswered(paneId: string, turn: CompletedTurn): void
  /** `message`: what the program asks, for the list of what waits */
  publish(record: AgentStatusEvent, harness: HarnessId | undefined, message?: string): void
}

export interface FailedTurn {
  event: string
  text: string
  /** Present for a network failure: the turn may be tried again. */
  net?: NetFailureKind
  /** what the human has to see to */
  error?: string
}

/** Knows which agent program each live pane runs and draws its status from everything but Claude Code's hooks. */
export class HarnessRuntime {
  /** the newest post of the plugin; `seq` orders posts of the same millisecond */
  private readonly opencodeAt = new Map<string, { at: number; seq: number }>()
  private readonly stopKeyAt = new Map<string, number>()
  private readonly titles = new Map<string, string>()
  private readonly screen: HarnessScreenStatus
  private readonly claude: ClaudeScreenStatus

  constructor(private readonly deps: HarnessRuntimeDeps) {
    const { terminals } = deps
    this.screen = new HarnessScreenStatus({
      clock: deps.clock,
      emit: (...verdict) => this.screenStatus(...verdict),
    })
    this.claude = new ClaudeScreenStatus({
      clock: deps.clock,
      statusOf: (paneId) => deps.statuses.agentStatusEventOf(paneId),
      rows: (paneId) => terminals.mirror.rows(paneId) ?? [],
      record: (paneId, status, event, message) => this.record(paneId, status, event, undefined, message),
      atRest: (paneId) => this.atRest(paneId, 'ClaudeScreen'),
      goesOn: (paneId) => deps.statuses.worksInBackground(paneId) || deps.autoContinue.waiting(paneId),
      // Its files may be of another version.
      begunUnheard: (paneId) => void deps.noteUnheardSession(paneId).catch(() => undefined),
      askedUnheard: (paneId) => deps.events.emit('askedUnheard', paneId),
      endedSilently: (paneId) => void this.endedUnheard(paneId),
      stopped: (paneId) => this.endTurn(paneId, 'stopped', 'Interrupted'),
      note: terminals.notePane,
    })
  }

  harnessOf(paneId: string): HarnessId | undefined {
    return paneHarness(paneId)
  }

  /** A new process starts in the pane. */
  track(paneId: string, pane: HarnessSubject | undefined): HarnessId | undefined {
    setPaneHarness(paneId, pane)
    return this.follow(paneId)
  }

  private follow(paneId: string): HarnessId | undefined {
    const harness = paneHarness(paneId)
    for (const table of [this.opencodeAt, this.stopKeyAt, this.titles]) table.delete(paneId)
    this.claude.forget(paneId)
    this.screen.track(paneId, harness)
    this.scan(paneId, harness)
    return harness
  }

  /** A spawn, or a window that comes back to a running process: that keeps all that was learned of it. */
  attach(paneId: string, pane: HarnessSubject): HarnessId | undefined {
    const before = paneHarness(paneId)
    const harness = setPaneHarness(paneId, pane)
    if (!harness || harness !== before) return this.track(paneId, pane)
    this.scan(paneId, harness)
    return harness
  }

  /** The status of Codex is read from its screen. */
  private scan(paneId: string, harness: HarnessId | undefined) {
    this.deps.terminals.mirror.scanOften(paneId, harness === 'codex')
  }

  forget(paneId: string): void {
    this.track(paneId, undefined)
  }

  /**
   * The human may start Claude Code in an ordinary shell, or by a command of his own: its screen counts there as well. A
   * command may also have Claude Code work for it unseen.
   */
  claudeReported(paneId: string): void {
    const known = paneHarness(paneId)
    const { terminals } = this.deps
    if (!terminals.has(paneId)) return
    if (!known || (known === 'generic' && shownHarness(terminals.mirror.rows(paneId) ?? []) === 'claude')) {
      noteReported(paneId, 'claude')
      this.follow(paneId)
    }
    this.claude.reported(paneId)
  }

  /** Claude Code begins to make the conversation shorter, at the human's bidding. */
  claudeCompacts(paneId: string): void {
    this.claude.compacting(paneId)
  }

  /** The program that the human started by hand is gone, and the pane's own shell or command goes on. */
  handStartedEnded(paneId: string): void {
    if (forgetReported(paneId)) this.follow(paneId)
  }

  /** For a program that outlived the last run: what it reported then is lost, and one that waits prints nothing more. */
  catchUp(paneId: string, rows: Rows): void {
    const screen = screenOf(paneHarness(paneId))
    if (!screen || this.deps.statuses.agentStatusOf(paneId)) return
    const status = screen.status(rows)
    if (!status || status === 'idle') return
    this.screen.found(paneId, status)
    this.record(paneId, status, screen.event)
  }

  /** The turn that was under way when the last run ended has ended since; `rows` is what it left. */
  endedUnseen(paneId: string, rows: Rows): void {
    const at = this.deps.clock.now()
    const text = paneHarness(paneId) === 'opencode' && opencodeAnswer(rows)
    const answer = text && { id: `screen:unseen:${at}`, text }
    if (!answer || !this.complete(paneId, 'opencode', answer, at)) this.endTurn(paneId, 'silent', 'EndedUnseen')
  }

  /** The turn that was under way when the last run ended has broken off since, or was waiting for its connection then. */
  failedUnseen(paneId: string, failure: Omit<FailedTurn, 'event'>): void {
    this.record(paneId, 'working', 'FailedUnseen')
    this.turnFailed(paneId, { event: 'FailedUnseen', ...failure })
  }

  input(paneId: string, data: string): void {
    this.screen.input(paneId, data)
    if (STOP_KEYS.includes(data)) this.stopKeyAt.set(paneId, this.deps.clock.now())
    if (paneHarness(paneId) === 'claude') this.claude.input(paneId, data)
  }

  onScreen(paneId: string, harness: string, rows: Rows): void {
    if (harness === 'claude') this.claude.screen(paneId, rows)
    else this.screen.screen(paneId, rows)
  }

  onTitle(paneId: string, harness: string, rawTitle: string): void {
    const title = harness === 'opencode' ? opencodeTerminalTitle(rawTitle) : undefined
    if (title) this.pushTitle(paneId, title)
  }

  /** The program is gone without a report. One whose turn had failed before was not at work any more. */
  programLost(paneId: string): void {
    const { statuses, events } = this.deps
    this.opencodeAt.delete(paneId)
    const last = statuses.agentStatusEventOf(paneId)
    // The user has told it to leave, or to update itself.
    const hasLeft = isOpenQuestion(last) && !statuses.hasBegun(paneId)
    const failure = last?.status === 'waiting' ? last.error : undefined
    if (hasLeft) this.atRest(paneId, 'ProgramLost')
    else this.record(paneId, 'idle', 'ProgramLost', failure ?? PROGRAM_LOST)
    events.emit('unanswered', paneId, hasLeft || failure ? 'stopped' : 'lost')
  }

  onCodexNetFailure(paneId: string, text: string): void {
    if (!this.deps.terminals.has(paneId)) return
    const failure = programFailure(text, this.deps.clock.now())
    // Codex takes it for a lost connection, but the service would keep the next answer back too.
    const how = failure?.kind === 'filter' ? { error: failureText('codex', failure) } : { net: codexFailureKind(text) }
    this.turnFailed(paneId, { event: 'CodexScreen', text, ...how })
  }

  /** The pane's turn broke off. While a lost connection is made up for, the pane works on. */
  turnFailed(paneId: string, { event, text, net, error }: FailedTurn): void {
    // A human who goes on himself before the continue needs no call.
    const abandon = (undelivered: boolean) => this.endTurn(paneId, 'failed', event, undelivered ? BROKE_OFF : undefined)
    if (net && this.deps.autoContinue.failure(paneId, text, net, abandon)) return
    this.endTurn(paneId, 'failed', event, error ?? BROKE_OFF)
  }

  /** A post of OpenCode's status plugin. From the first on, only the plugin decides for the process. */
  opencodeHook(post: OpencodePost): void {
    const { paneId, sessionID, event, ts } = post
    const { terminals, clock, prompts, titles } = this.deps
    if (typeof paneId !== 'string' || !paneId || !terminals.has(paneId)) return
    this.screen.pluginActive(paneId)
    noteReported(paneId, 'opencode')
    if (event === 'session.switched') {
      if (typeof sessionID === 'string' && sessionID) titles.opencodeSession(paneId, sessionID)
      return
    }
    const verdict = opencodeVerdict(post)
    if (verdict?.kind === 'ready') prompts.noteAgentEvent(paneId)
    if (verdict?.kind === 'title') this.pushTitle(paneId, verdict.title)
    if (!verdict || verdict.kind === 'ready' || verdict.kind === 'title') return

    const at = typeof ts === 'number' && ts ? ts : clock.now()
    const seq = typeof post.seq === 'number' ? post.seq : 0
    const newest = this.opencodeAt.get(paneId)
    const clockSetBack = newest && newest.at > clock.now()
    if (newest && !clockSetBack && (at < newest.at || (at === newest.at && seq < newest.seq))) return
    const latest = { at, seq }
    this.opencodeAt.set(paneId, latest)
    prompts.noteAgentEvent(paneId)
    const apply = () => this.applyOpencode(paneId, verdict, at)
    // Nobody sees such a question. The keys of who types on would wait for its end, and his Enter would send nothing.
    if (event === 'permission.asked' && this.allowsItself(paneId)) {
      clock.after(OWN_ANSWER_MS, () => this.opencodeAt.get(paneId) === latest && apply())
    } else apply()
  }

  /** OpenCode's input box says so at all times. Questions of the model are asked all the same. */
  private allowsItself(paneId: string): boolean {
    return opencodeNames(this.deps.terminals.mirror.rows(paneId) ?? [])?.auto ?? false
  }

  private applyOpencode(paneId: string, verdict: OpencodeVerdict, at: number) {
    const { autoContinue } = this.deps
    const record = (status: AgentStatus, error?: string, message?: string) =>
      this.record(paneId, status, 'OpencodePlugin', error, message)
    switch (verdict.kind) {
      case 'working':
        if (verdict.started) autoContinue.prompted(paneId)
        return record('working')
      case 'waiting':
        return record('waiting', undefined, verdict.message)
      case 'done':
        autoContinue.completed(paneId)
        // an answer that is known already still ends the turn
        if (!this.complete(paneId, 'opencode', verdict, at)) record('idle')
        return
      case 'answered':
        return this.deps.events.emit('answered', paneId, verdict.text, at)
      case 'stopped':
      case 'silent':
        return this.endTurn(paneId, verdict.kind, 'OpencodePlugin')
      case 'aborted':
        return this.aborted(paneId)
      case 'failed':
        return this.opencodeFailed(paneId, verdict)
    }
  }

  /** Without a key that stops, it may be the program that ends: then the turn counts as lost, not as stopped. */
  private aborted(paneId: string) {
    const { clock, statuses } = this.deps
    const stopped = () => this.endTurn(paneId, 'stopped', 'OpencodePlugin')
    if (clock.now() - (this.stopKeyAt.get(paneId) ?? Number.NEGATIVE_INFINITY) < STOP_KEY_MS) return stopped()
    const turn = statuses.agentStatusEventOf(paneId)
    clock.after(ENDING_MS, () => statuses.agentStatusEventOf(paneId) === turn && stopped())
  }

  private opencodeFailed(paneId: string, { limit, net, error, message }: Extract<OpencodeVerdict, { kind: 'failed' }>) {
    if (limit) this.deps.events.emit('opencodeLimit', paneId, message || error || '')
    this.turnFailed(paneId, { event: 'OpencodePlugin', text: message, net, error })
  }

  private pushTitle(paneId: string, title: string) {
    if (this.titles.get(paneId) === title) return
    this.titles.set(paneId, title)
    this.deps.titles.title(paneId, title)
  }

  private screenStatus(paneId: string, harness: HarnessId, status: AgentStatus, answer?: ScreenAnswer) {
    const opencode = harness === 'opencode'
    // Claude Code may ask on behalf of a program that reports nothing itself. Its silence is no end of the turn then.
    if (!opencode && status === 'idle' && isOpenQuestion(this.deps.statuses.agentStatusEventOf(paneId))) return
    if (status === 'working') this.deps.autoContinue.prompted(paneId)
    if (answer?.id) {
      this.deps.autoContinue.completed(paneId)
      const startedAt = Number(answer.id.split(':').at(-1))
      this.complete(paneId, opencode ? 'opencode' : 'generic', answer, this.deps.clock.now(), startedAt)
      return
    }
    const event = opencode ? 'OpencodeScreen' : 'Heuristic'
    if (status === 'idle') this.atRest(paneId, event)
    else this.record(paneId, status, event, undefined, answer?.text)
  }

  /** `startedAt` is known of answers that were read from the screen. */
  private complete(paneId: string, agent: AgentProvider, answer: ScreenAnswer, endedAt: number, startedAt?: number) {
    const heuristic = startedAt !== undefined
    const record = this.deps.statuses.handleAgentCompletion(paneId, agent, answer.id, answer.text, { heuristic })
    if (!record) return false
    this.publish(record)
    this.deps.events.emit('answered', paneId, answer.text, endedAt, startedAt)
    return true
  }

  private async endedUnheard(paneId: string) {
    const { statuses, unheardAnswer, claudeAnswered } = this.deps
    const turn = statuses.agentStatusEventOf(paneId)
    const answer = await unheardAnswer(paneId, turn?.ts ?? 0).catch(() => undefined) // its files may be of another version
    if (statuses.agentStatusEventOf(paneId) !== turn) return
    if (!answer) return this.endTurn(paneId, 'silent', 'ClaudeScreen')
    this.record(paneId, 'idle', 'ClaudeScreen')
    claudeAnswered(paneId, answer)
  }

  /** The turn under way will bring no answer. `error`: what the human has to see to. */
  private endTurn(paneId: string, end: TurnEnd, event: string, error?: string) {
    this.record(paneId, error ? 'waiting' : 'idle', event, error, error)
    this.deps.events.emit('unanswered', paneId, end)
  }

  private record(paneId: string, status: AgentStatus, event: string, error?: string, message?: string) {
    const record = this.deps.statuses.handleHarnessStatus(paneId, status, event, error)
    if (record) this.publish(record, message)
    this.deps.prompts.noteAgentEvent(paneId)
  }

  private atRest(paneId: string, event: string) {
    const record = this.deps.statuses.handleRest(paneId, event)
    if (record) this.publish(record)
    this.deps.prompts.noteAgentEvent(paneId)
  }

  private publish(record: AgentStatusEvent, message?: string) {
    this.deps.publish(record, paneHarness(record.paneId), message)
  }
}
