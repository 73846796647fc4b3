import type { Clock } from '#main/base/timing'
import type { AgentStatus, AgentStatusEvent } from '#shared/programs/harness'
import { STOP_KEYS } from '#shared/programs/terminals'
import {
  claudeBusy,
  claudeInputBox,
  claudeRefusesRoot,
  claudeRests,
  claudeRunsHooks,
  claudeStartQuestion,
  claudeTurnStopped,
} from '../screens/claude.ts'
import { shownQuestion } from '../screens/question.ts'
import type { Rows } from '../screens/rows.ts'
import { COMPACTION } from './hook-post.ts'
import { isOpenQuestion } from './statuses.ts'

/** A turn that stops within this time after Esc or Ctrl+C counts as interrupted by that key. */
const CLAUDE_INTERRUPT_WINDOW_MS = 10_000
/** An answered dialog leaves the screen a moment after the key; one that stays was not answered by it. */
const CLAUDE_ANSWER_SETTLE_MS = 300
const CLAUDE_ANSWER_WINDOW_MS = 20_000
/** A program at rest prints nothing more, so after a key the screen is read on a timer. */
const LOOK_MS = 300
/** A turn that left no mark has ended when the screen stands still for so long. */
const STILL_MS = 900
/** A turn of whose end nobody has told is over when the program has taken prompts, and printed nothing, for so long. */
const REST_MS = 5000
/** For a moment Claude Code still shows the turn that has ended; what it shows for longer is the next one. */
const NEXT_TURN_MS = 1500

const ANSWER_KEY = /^[\r\n1-9yY]$/
const START_QUESTION = 'ClaudeStartQuestion'
const ROOT_NOTE =
  'Claude Code не запускается от root в режиме «без спроса». Выберите другой режим прав в меню агента и перезапустите ' +
  'терминал. В изолированном контейнере запрет снимает переменная окружения IS_SANDBOX=1.'

export interface ClaudeScreenDeps {
  clock: Clock
  statusOf(paneId: string): AgentStatusEvent | undefined
  rows(paneId: string): Rows
  record(paneId: string, status: AgentStatus, event: string, message?: string): void
  /** The program takes prompts after the questions at its start. */
  atRest(paneId: string): void
  /** The pane works though its program takes prompts: in the background, or its lost connection is made up for. */
  goesOn(paneId: string): boolean
  /** The program has begun to work, and none of its hooks run. */
  begunUnheard(paneId: string): void
  /** The program asks in its turn, and no hook has told of it yet. */
  askedUnheard(paneId: string): void
  /** The program has come to rest, and no hook has told of it. */
  endedSilently(paneId: string): void
  /** The human has stopped the turn. */
  stopped(paneId: string): void
  note(paneId: string, text: string): void
}

/** The time after a key that may have stopped a turn or answered a question. */
interface Watch {
  pressedAt: number
  until: number
  /** The key was one that stops, and the screen showed a turn. At rest it stops nothing, not even background work. */
  stopsTurn: boolean
  still?: { frame: string; since: number }
  timer?: { cancel(): void }
}

interface Pane {
  /** The start is over: a first line was sent from the input box, or the program refused to run. */
  started?: boolean
  /** The program's hooks run, and tell of turns and questions. */
  reports?: boolean
  /** The screen shows work. */
  works?: boolean
  /** a dialog has taken the place of the input box */
  asks?: boolean
  watch?: Watch
  /** the next look whether the conversation is shorter by now */
  compacting?: { cancel(): void }
  /** The program takes prompts, though its turn has not ended. */
  rest?: { cancel(): void }
  /** What the program does by its screen, and nobody has told. */
  next?: { cancel(): void }
}

/** Reads from keys and screen what Claude Code has no hook for: questions at its start, answers, stopped turns. */
export class ClaudeScreenStatus {
  private readonly panes = new Map<string, Pane>()

  constructor(private readonly deps: ClaudeScreenDeps) {}

  input(paneId: string, data: string): void {
    const { statusOf, rows } = this.deps
    if (/[\r\n]/.test(data) && claudeInputBox(rows(paneId))) this.pane(paneId).started = true
    if (STOP_KEYS.includes(data)) {
      const stopsTurn = this.pane(paneId).watch?.stopsTurn || claudeBusy(rows(paneId)) === 'working'
      this.watch(paneId, CLAUDE_INTERRUPT_WINDOW_MS, stopsTurn)
    } else if (isOpenQuestion(statusOf(paneId)) && ANSWER_KEY.test(data)) this.watch(paneId, CLAUDE_ANSWER_WINDOW_MS)
    else if (/[\r\n]/.test(data)) this.endWatch(paneId)
  }

  /** A hook of the pane's program has told something. */
  reported(paneId: string): void {
    this.pane(paneId).reports = true
  }

  /** The human had the conversation made shorter. No hook tells that this has ended in every case. */
  compacting(paneId: string): void {
    const lookLater = () => {
      this.pane(paneId).compacting = clock.after(LOOK_MS, () => {
        const at = clock.now()
        const frame = rows(paneId).join('\n')
        if (still?.frame !== frame || !claudeRests(rows(paneId))) still = { frame, since: at }
        if (statusOf(paneId)?.event !== COMPACTION) return
        if (at - still.since < STILL_MS) lookLater()
        else endedSilently(paneId)
      })
    }
    const { clock, rows, statusOf, endedSilently } = this.deps
    let still: Watch['still']
    this.pane(paneId).compacting?.cancel()
    lookLater()
  }

  screen(paneId: string, rows: Rows): void {
    const { statusOf, atRest, askedUnheard } = this.deps
    const pane = this.pane(paneId)
    if (claudeInputBox(rows)) {
      const status = statusOf(paneId)
      if (status?.event === START_QUESTION) atRest(paneId)
      // A dialog can also be answered with the mouse, which sends no key. The last key may belong to the question before.
      else if (pane.asks && isOpenQuestion(status) && (pane.watch?.pressedAt ?? 0) < status.ts) {
        this.watch(paneId, CLAUDE_ANSWER_WINDOW_MS)
      }
      pane.asks = false
    } else {
      if (!pane.asks && claudeBusy(rows) === 'waiting') {
        pane.asks = true
        if (statusOf(paneId)?.status === 'working') askedUnheard(paneId)
      }
      // A program that wakes from its sleep has the status with which it fell asleep.
      if (!pane.started && (statusOf(paneId)?.status ?? 'idle') === 'idle') this.readStart(paneId, pane, rows)
    }
    this.look(paneId, rows)
    this.awaitRest(paneId, pane, rows)
    this.awaitNext(paneId, pane, rows)
    this.noteWork(paneId, pane, rows)
  }

  forget(paneId: string): void {
    this.endWatch(paneId)
    const { compacting, rest, next } = this.panes.get(paneId) ?? {}
    for (const timer of [compacting, rest, next]) timer?.cancel()
    this.panes.delete(paneId)
  }

  private pane(paneId: string): Pane {
    const pane = this.panes.get(paneId) ?? {}
    this.panes.set(paneId, pane)
    return pane
  }

  /** The user's own hooks may refuse a prompt or end a turn, and his phone may stop it: nobody tells us. */
  private awaitRest(paneId: string, pane: Pane, rows: Rows) {
    const { clock, statusOf, goesOn, stopped, endedSilently } = this.deps
    pane.rest?.cancel()
    pane.rest = undefined
    const turn = statusOf(paneId)
    if (turn?.status !== 'working' || turn.event === COMPACTION || !claudeRests(rows)) return
    pane.rest = clock.after(REST_MS, () => {
      if (statusOf(paneId) !== turn || goesOn(paneId)) return
      if (claudeTurnStopped(rows)) stopped(paneId)
      else endedSilently(paneId)
    })
  }

  /**
   * The hook of a prompt that had to wait for the turn before it has run by then: its own turn begins without a word. Where
   * no hooks run, as the user's settings or his version of Node may have it, none begins or asks with one.
   */
  private awaitNext(paneId: string, pane: Pane, rows: Rows) {
    const { clock, statusOf, record } = this.deps
    const untold = (now: Rows) => {
      const isMute = pane.started && !pane.reports
      const status = statusOf(paneId)?.status ?? (isMute ? 'idle' : undefined)
      const shown = claudeRunsHooks(now) ? undefined : claudeBusy(now)
      if (shown === 'working') return status === 'idle' ? shown : undefined
      // A list that the human has opened at rest is no question.
      return isMute && (status === 'working' || pane.next) ? shown : undefined
    }
    if (untold(rows)) {
      pane.next ??= clock.after(NEXT_TURN_MS, () => {
        const shown = untold(this.deps.rows(paneId))
        pane.next = undefined
        if (shown) record(paneId, shown, 'ClaudeScreen')
      })
    } else {
      pane.next?.cancel()
      pane.next = undefined
    }
  }

  /** Not by the status: that may still tell of the turn before, if the human was quick with "/clear" and his next prompt. */
  private noteWork(paneId: string, pane: Pane, rows: Rows) {
    const { clock, begunUnheard } = this.deps
    const worked = pane.works
    pane.works = claudeBusy(rows) === 'working'
    if (!pane.works || worked || pane.reports) return
    clock.after(NEXT_TURN_MS, () => !pane.reports && begunUnheard(paneId))
  }

  private readStart(paneId: string, pane: Pane, rows: Rows) {
    if (claudeStartQuestion(rows)) this.deps.record(paneId, 'waiting', START_QUESTION, shownQuestion(rows))
    else if (claudeRefusesRoot(rows)) {
      pane.started = true
      this.deps.note(paneId, ROOT_NOTE)
    }
  }

  private watch(paneId: string, windowMs: number, stopsTurn = false) {
    const { clock, rows } = this.deps
    this.endWatch(paneId)
    const pane = this.pane(paneId)
    const watch: Watch = { pressedAt: clock.now(), until: clock.now() + windowMs, stopsTurn }
    pane.watch = watch
    const lookLater = () => {
      watch.timer = clock.after(LOOK_MS, () => {
        this.look(paneId, rows(paneId))
        if (pane.watch === watch) lookLater()
      })
    }
    lookLater()
  }

  private endWatch(paneId: string) {
    const pane = this.panes.get(paneId)
    pane?.watch?.timer?.cancel()
    if (pane) pane.watch = undefined
  }

  private look(paneId: string, rows: Rows) {
    const { clock, statusOf, record, stopped } = this.deps
    const watch = this.panes.get(paneId)?.watch
    if (!watch) return
    const now = clock.now()
    if (now > watch.until) return this.endWatch(paneId)
    const frame = rows.join('\n')
    if (watch.still?.frame !== frame) watch.still = { frame, since: now }

    const status = statusOf(paneId)
    // The hook of a later question comes before its dialog is drawn.
    const answered = isOpenQuestion(status) && status.event !== START_QUESTION && status.ts <= watch.pressedAt
    if (!claudeInputBox(rows) || !(answered || status?.status === 'working')) return
    if (claudeBusy(rows) === 'working') {
      // The watch goes on: after a "No" the working line may show once more.
      if (answered && now - watch.pressedAt >= CLAUDE_ANSWER_SETTLE_MS) record(paneId, 'working', 'PermissionAnswered')
      return
    }
    // Stopped before its first word, a turn leaves no mark: its prompt returns to the box.
    const stoppedUnmarked = (answered || watch.stopsTurn) && now - watch.still.since >= STILL_MS
    if (!claudeTurnStopped(rows) && !stoppedUnmarked) return
    this.endWatch(paneId)
    stopped(paneId)
  }
}
