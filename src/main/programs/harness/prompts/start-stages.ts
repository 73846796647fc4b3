import { type Clock, pause } from '#main/base/timing'
import type { StartStage } from '#shared/programs/harness'
import { blockingDialog } from '../screens/blocking-dialog.ts'
import { isResized, type Rows } from '../screens/rows.ts'
import type { PromptDelivery, ReadinessProbe } from './delivery.ts'

const POLL_MS = 100
/** A program draws its input line before it listens to it. */
const SHOWN_MS = 600
/** A program whose screen we can't read is up when it pauses, or after so long. */
const PAUSE_MS = 1000
const UNREADABLE_MS = 3000
/**
 * One of which we know the input line alone loses what is typed before, and may need long to draw anything on a busy
 * machine. It may also be up at once and have no such line.
 */
const UNDRAWN_MS = 30_000
/** In place of its first input line it may yet ask something, such as for trust, and the text would be the answer. */
const LINE_MS = 2000
/** A shell that still waits so long after its launch command has got the command back. */
const ENDED_MS = 3000
/** The shell's echo of the launch command changes the screen as well, but only for so long. */
const ECHO_MS = 500
/** A screen of the program's own that stands still like this waits for the user, whatever it shows … */
const UNKNOWN_MS = 6000
/** … and so long after the first one the program gets the keys even if its screen never stands still. */
const DRAWING_MS = 10_000
/** The first start of a program may take long, and shows nothing. */
const SILENT_MS = 120_000
/** Whether a shell reads the keys costs a process each time. */
const JUDGE_MS = 1000
/** A shell gets its launch command so soon after it has printed something, even if nobody tells of it. */
const LAUNCH_MS = 12_000

export interface StartSources {
  rows(paneId: string): Rows
  /** The application is ending the pane's program. */
  isEnding(paneId: string): boolean
  probe: Pick<
    ReadinessProbe,
    'promptReady' | 'asksHuman' | 'asksInRow' | 'holdsLaunch' | 'lacksInputLine' | 'atShell' | 'isShellPane'
  >
  clock: Clock
  prompts: Pick<PromptDelivery, 'noteListening' | 'isListening' | 'isTaking' | 'isPromptDue' | 'endAnswer'>
}

interface Start {
  /** when the launch command was typed; none while the launch is being prepared */
  launchedAt?: number
  /** when the command counts as typed: a daemon that is older, or was out of reach, doesn't tell */
  launchDueAt?: number
  frame: string
  changedAt: number
  /** when the program first showed something of its own, or went on after a question */
  drawnAt?: number
  /** The program showed a question that we know. */
  asked: boolean
  /** since when the program shows its input line */
  shownAt?: number
  /** The program had not drawn the input line that we know of it … */
  lackedLine: boolean
  /** … and shows it since then. */
  lineAt?: number
  /** What the pane shows is a program's, not its shell's. */
  runs: boolean
  /** The program was given the keys, and keeps them until it takes texts or has ended. */
  hasKeys: boolean
  /** when the pane was last searched for a waiting shell */
  judgedAt: number
}

/** Follows the programs that start in panes until they take texts. */
export class StartStages {
  private readonly starts = new Map<string, Start>()
  private readonly waiting = new Map<string, Set<(isThere: boolean) => void>>()

  constructor(private readonly sources: StartSources) {}

  /** A program is wanted in the pane. */
  begin(paneId: string): void {
    const now = this.sources.clock.now()
    const none = { asked: false, lackedLine: false, runs: false, hasKeys: false }
    this.starts.set(paneId, { frame: '', changedAt: now, judgedAt: now, ...none })
    this.noteOutput(paneId)
  }

  /** The pane has its process, which gets the launch command soon. */
  spawned(paneId: string): void {
    const start = this.starts.get(paneId)
    if (start) start.launchDueAt = this.sources.clock.now() + SILENT_MS
  }

  launched(paneId: string): void {
    const start = this.starts.get(paneId)
    if (start) start.launchedAt = this.sources.clock.now()
  }

  /** The pane has no program any more. */
  forget(paneId: string): void {
    this.starts.delete(paneId)
    this.noteOutput(paneId)
  }

  noteOutput(paneId: string): void {
    const start = this.starts.get(paneId)
    if (start?.launchDueAt !== undefined) {
      start.launchDueAt = Math.min(start.launchDueAt, this.sources.clock.now() + LAUNCH_MS)
    }
    this.wake(paneId, true)
  }

  /** The pane is gone, and prints nothing any more for which somebody could wait. */
  end(paneId: string): void {
    this.starts.delete(paneId)
    this.wake(paneId, false)
  }

  /**
   * Answers as soon as the stage is another than the known one. `yields`: what waits is only a draft, and would stand in the
   * way of a prompt by which the application has the program go on.
   */
  async next(paneId: string, known?: StartStage, yields = false): Promise<StartStage> {
    // What is printed during a look counts as well.
    let output = this.output(paneId)
    while (true) {
      const present = await this.read(paneId)
      const stage = present === 'ready' && yields && this.sources.prompts.isPromptDue(paneId) ? 'starting' : present
      if (stage === 'ready') this.sources.prompts.endAnswer(paneId)
      if (stage !== known) return stage
      // A question may stand there for days.
      if ((stage === 'asking' || stage === 'ready') && this.isSettled(paneId)) {
        if (!(await output)) return 'ended'
        output = this.output(paneId)
      }
      await pause(this.sources.clock, POLL_MS)
    }
  }

  /** The screen has stood still for so long that only new output can change the stage. */
  private isSettled(paneId: string): boolean {
    const start = this.starts.get(paneId)
    return !start || this.sources.clock.now() - start.changedAt > ENDED_MS + JUDGE_MS
  }

  private wake(paneId: string, isThere: boolean) {
    const waiting = this.waiting.get(paneId) ?? []
    this.waiting.delete(paneId)
    for (const go of waiting) go(isThere)
  }

  /** Resolves at the next output; false when the pane is gone. */
  private output(paneId: string): Promise<boolean> {
    return new Promise((resolve) => {
      const waiting = this.waiting.get(paneId) ?? new Set()
      this.waiting.set(paneId, waiting.add(resolve))
    })
  }

  private async read(paneId: string): Promise<StartStage> {
    const { probe, prompts, isEnding } = this.sources
    // What is typed now is for the next one.
    if (isEnding(paneId)) return 'starting'
    const start = this.starts.get(paneId)
    if (start) {
      const isShellAlone = start.launchDueAt !== undefined && start.launchedAt === undefined
      if (isShellAlone && probe.holdsLaunch(paneId)) {
        // The launch command waits for the answer.
        start.launchDueAt = Number.POSITIVE_INFINITY
        return 'asking'
      }
      const launchedAt = this.launchOf(start)
      if (launchedAt === undefined) return 'starting'
      const stage = probe.isShellPane(paneId) ? 'ready' : await this.readScreen(paneId, start, launchedAt)
      const isOver = stage === 'ready' || stage === 'ended'
      if (isOver && this.starts.get(paneId) === start) this.starts.delete(paneId)
      if (stage !== 'ready') return stage
    }
    if (probe.asksHuman(paneId)) return 'asking'
    // What the user types goes behind the prompt with which he started the program.
    return prompts.isTaking(paneId) ? 'starting' : 'ready'
  }

  private launchOf({ launchedAt, launchDueAt = Number.POSITIVE_INFINITY }: Start): number | undefined {
    return launchedAt ?? (this.sources.clock.now() >= launchDueAt ? launchDueAt - LAUNCH_MS : undefined)
  }

  private async readScreen(paneId: string, start: Start, launchedAt: number): Promise<StartStage> {
    const { probe, rows, clock, prompts } = this.sources
    const now = clock.now()
    const frame = rows(paneId).join('\n')
    if (frame !== start.frame) {
      if (frame.trim() !== '' && now - launchedAt > ECHO_MS && !isResized(start.frame, frame)) start.drawnAt ??= now
      Object.assign(start, { frame, changedAt: now })
    }
    const still = now - Math.max(start.changedAt, launchedAt)
    const asks = probe.asksHuman(paneId) || blockingDialog(frame)
    // The next question may follow as the first one did.
    if (start.asked && !asks) Object.assign(start, { drawnAt: now, lineAt: undefined })
    start.asked = asks
    const { drawnAt } = start
    const waitsForUser =
      drawnAt === undefined ? now - launchedAt >= SILENT_MS : still >= UNKNOWN_MS || now - drawnAt >= DRAWING_MS

    if (!asks) {
      if (prompts.isListening(paneId)) return 'ready'
      const shown = probe.promptReady(paneId)
      if (!shown) start.shownAt = undefined
      else start.shownAt ??= now
      const asksInRow = probe.asksInRow(paneId)
      const isUndrawn = shown === null && !asksInRow && probe.lacksInputLine(paneId)
      start.lackedLine ||= isUndrawn
      if (isUndrawn) start.lineAt = undefined
      else start.lineAt ??= now
      let isUnreadableUp = still >= PAUSE_MS || now - launchedAt >= UNREADABLE_MS
      if (start.lineAt === undefined) isUnreadableUp = waitsForUser || still >= UNDRAWN_MS
      else if (start.lackedLine && !asksInRow) {
        isUnreadableUp = still >= LINE_MS || now - start.lineAt >= UNREADABLE_MS
      }
      const isUp = shown === null ? isUnreadableUp : start.shownAt !== undefined && now - start.shownAt >= SHOWN_MS
      if (isUp && !(await probe.atShell(paneId))) {
        if (shown) prompts.noteListening(paneId)
        return 'ready'
      }
      if (shown && !isUp) return 'starting'
    }
    // A question may still be in view when its program has left.
    const isQuiet = still >= ENDED_MS
    if ((isQuiet || (drawnAt !== undefined && !start.runs)) && now - start.judgedAt >= JUDGE_MS) {
      start.judgedAt = now
      start.runs = !(await probe.atShell(paneId))
      if (isQuiet && !start.runs) return 'ended'
    }
    start.hasKeys ||= !asks && waitsForUser
    if (asks || start.hasKeys) return 'asking'
    return drawnAt !== undefined && start.runs ? 'drawing' : 'starting'
  }
}
