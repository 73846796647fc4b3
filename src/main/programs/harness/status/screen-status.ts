import type { Clock } from '#main/base/timing'
import type { AgentStatus, HarnessId } from '#shared/programs/harness'
import { genericAsks, genericPromptReady, screenTail } from '../screens/generic.ts'
import { opencodeAnswer, opencodeScreenStatus } from '../screens/opencode.ts'
import type { Rows } from '../screens/rows.ts'

/** Output starts a turn only within this time after an Enter. */
const ARM_MS = 15_000
/** The silence after which a turn counts as done: shorter when the screen shows an input line. */
const QUIET_MS = 3500
const QUIET_NO_PROMPT_MS = 9000
/** A turn shorter than this is not an answer: an echo, a menu, a refused command. */
const MIN_TURN_MS = 2000

/** The question with its answers. */
const QUESTION_LINES = 6

export interface ScreenAnswer {
  /** Empty for a question. */
  id: string
  text: string
}

interface Tracked {
  harness: HarnessId
  status?: AgentStatus
  /** the last Enter; 0 once a turn took it */
  armedAt: number
  /** the human has typed something */
  touched: boolean
  workingSince: number
  lastOutputAt: number
  rows: Rows
  /** the program's plugin reports, and the screen is of no interest any more */
  plugin: boolean
  timer?: { cancel(): void }
  turn: number
}

export interface ScreenStatusDeps {
  clock: Clock
  emit(paneId: string, harness: HarnessId, status: AgentStatus, answer?: ScreenAnswer): void
}

/** Infers the status of programs that report none from Enter, output and silence; that of OpenCode from its screen. */
export class HarnessScreenStatus {
  private readonly panes = new Map<string, Tracked>()

  constructor(private readonly deps: ScreenStatusDeps) {}

  /** A new process; Claude Code and Codex have sources of their own. */
  track(paneId: string, harness: HarnessId | undefined): void {
    this.forget(paneId)
    if (!harness || harness === 'claude' || harness === 'codex') return
    const times = { armedAt: 0, workingSince: 0, lastOutputAt: 0 }
    this.panes.set(paneId, { harness, ...times, touched: false, rows: [], plugin: false, turn: 0 })
  }

  pluginActive(paneId: string): void {
    const pane = this.panes.get(paneId)
    if (!pane) return
    pane.plugin = true
    pane.timer?.cancel()
  }

  /** The pane's status was read elsewhere: what the screen shows from now on is compared with it. */
  found(paneId: string, status: AgentStatus): void {
    const pane = this.read(paneId)
    if (pane) Object.assign(pane, { status, workingSince: this.deps.clock.now() })
  }

  input(paneId: string, data: string): void {
    const pane = this.read(paneId)
    if (!pane || pane.harness === 'opencode') return
    pane.touched = true
    if (/[\r\n]/.test(data)) pane.armedAt = this.deps.clock.now()
  }

  screen(paneId: string, rows: Rows): void {
    const pane = this.read(paneId)
    if (!pane) return
    pane.rows = rows
    pane.lastOutputAt = this.deps.clock.now()
    if (pane.harness === 'opencode') this.readOpencode(paneId, pane)
    else this.noteOutput(paneId, pane)
  }

  forget(paneId: string): void {
    this.panes.get(paneId)?.timer?.cancel()
    this.panes.delete(paneId)
  }

  private read(paneId: string): Tracked | undefined {
    const pane = this.panes.get(paneId)
    return pane?.plugin ? undefined : pane
  }

  private noteOutput(paneId: string, pane: Tracked) {
    if (pane.status === 'waiting') {
      if (genericAsks(pane.rows)) return
      // After a question the same turn goes on, if there was one.
      if (!pane.workingSince) this.beginTurn(pane)
      pane.armedAt = 0
      this.change(paneId, pane, 'working')
    } else if (pane.status !== 'working') {
      const armed = pane.armedAt > 0 && pane.lastOutputAt - pane.armedAt <= ARM_MS
      // A program may ask before its first prompt. Later the numbered list may be one that the human writes.
      const asksAtStart = !pane.touched && genericAsks(pane.rows)
      if (!armed && !asksAtStart) return
      if (armed) {
        pane.armedAt = 0
        this.beginTurn(pane)
        this.change(paneId, pane, 'working')
      }
    }
    this.checkAfter(QUIET_MS, paneId, pane)
  }

  private checkAfter(ms: number, paneId: string, pane: Tracked) {
    pane.timer?.cancel()
    pane.timer = this.deps.clock.after(ms, () => this.checkQuiet(paneId, pane))
  }

  private checkQuiet(paneId: string, pane: Tracked) {
    const now = this.deps.clock.now()
    const silence = now - pane.lastOutputAt
    const needed = genericPromptReady(pane.rows) ? QUIET_MS : QUIET_NO_PROMPT_MS
    if (silence < needed) return this.checkAfter(needed - silence, paneId, pane)
    if (genericAsks(pane.rows)) {
      return this.change(paneId, pane, 'waiting', { id: '', text: screenTail(pane.rows, QUESTION_LINES) })
    }
    if (pane.status !== 'working') return
    const long = pane.lastOutputAt - pane.workingSince >= MIN_TURN_MS || now - pane.workingSince >= needed + MIN_TURN_MS
    this.change(paneId, pane, 'idle', long ? answerOf(pane) : undefined)
  }

  private readOpencode(paneId: string, pane: Tracked) {
    const before = pane.status
    const status = opencodeScreenStatus(pane.rows)
    if (!status || status === before) return
    // after a question the same turn goes on
    if (status === 'working' && before !== 'waiting') this.beginTurn(pane)
    const finished = status === 'idle' && before === 'working' && pane.lastOutputAt - pane.workingSince >= MIN_TURN_MS
    this.change(paneId, pane, status, finished ? answerOf(pane) : undefined)
  }

  private beginTurn(pane: Tracked) {
    pane.workingSince = this.deps.clock.now()
    pane.turn += 1
  }

  private change(paneId: string, pane: Tracked, status: AgentStatus, answer?: ScreenAnswer) {
    pane.status = status
    this.deps.emit(paneId, pane.harness, status, answer)
  }
}

function answerOf({ harness, turn, workingSince, rows }: Tracked): ScreenAnswer | undefined {
  const text = harness === 'opencode' ? opencodeAnswer(rows) : screenTail(rows)
  return text ? { id: `screen:${turn}:${workingSince}`, text } : undefined
}
