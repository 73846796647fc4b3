import { type Clock, pause } from '#main/base/timing'
import type { StartStage } from '#shared/programs/harness'
import { blockingDialog } from '../screens/blocking-dialog.ts'
import type { Rows } from '../screens/rows.ts'
import type { PromptDelivery, ReadinessProbe } from './delivery.ts'

const POLL_MS = 100
/** A program draws its input line before it listens to it. */
const SHOWN_MS = 600
/** A program whose screen we can't read is up when it pauses, or after so long. */
const PAUSE_MS = 1000
const UNREADABLE_MS = 3000
/** A shell that still waits so long after its launch command has got the command back. */
const ENDED_MS = 3000
/** The shell's echo of the launch command changes the screen as well, but only for so long. */
const ECHO_MS = 500
/** A screen of the program's own that stands still like this waits for the user, whatever it shows. */
const UNKNOWN_MS = 6000
/** The first start of a program may take long, and shows nothing. */
const SILENT_MS = 120_000
/** Whether a shell reads the keys costs a process each time. */
const JUDGE_MS = 1000

export interface StartSources {
  rows(paneId: string): Rows
  probe: Pick<ReadinessProbe, 'promptReady' | 'asksHuman' | 'atShell' | 'isShellPane'>
  clock: Clock
  prompts: Pick<PromptDelivery, 'noteListening' | 'isListening' | 'isTaking'>
}

interface Start {
  /** when the launch command was typed; none while the launch is being prepared */
  launchedAt?: number
  frame: string
  changedAt: number
  /** since when the program shows its input line */
  shownAt?: number
  /** what was last made of a screen that stands still, and when */
  judged: StartStage
  judgedAt: number
}

/** Follows the programs that start in panes until they take texts. */
export class StartStages {
  private readonly starts = new Map<string, Start>()
  private readonly waiting = new Map<string, Set<() => void>>()

  constructor(private readonly sources: StartSources) {}

  /** A program is wanted in the pane. */
  begin(paneId: string): void {
    const now = this.sources.clock.now()
    this.starts.set(paneId, { frame: '', changedAt: now, judged: 'starting', judgedAt: now })
    this.noteOutput(paneId)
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
    const waiting = this.waiting.get(paneId)
    if (!waiting) return
    this.waiting.delete(paneId)
    for (const go of waiting) go()
  }

  /** Answers as soon as the stage is another than the known one. */
  async next(paneId: string, known?: StartStage): Promise<StartStage> {
    while (true) {
      const stage = await this.read(paneId)
      if (stage !== known) return stage
      // A question may stand there for days.
      if (stage !== 'starting') await this.output(paneId)
      await pause(this.sources.clock, POLL_MS)
    }
  }

  private output(paneId: string): Promise<void> {
    return new Promise((resolve) => {
      const waiting = this.waiting.get(paneId) ?? new Set()
      this.waiting.set(paneId, waiting.add(resolve))
    })
  }

  private async read(paneId: string): Promise<StartStage> {
    const { probe, prompts } = this.sources
    const start = this.starts.get(paneId)
    if (start) {
      if (start.launchedAt === undefined) return 'starting'
      const stage = probe.isShellPane(paneId) ? 'ready' : await this.readScreen(paneId, start, start.launchedAt)
      const isOver = stage === 'ready' || stage === 'ended'
      if (isOver && this.starts.get(paneId) === start) this.starts.delete(paneId)
      if (stage !== 'ready') return stage
    }
    if (probe.asksHuman(paneId)) return 'asking'
    // What the user types goes behind the prompt with which he started the program.
    return prompts.isTaking(paneId) ? 'starting' : 'ready'
  }

  private async readScreen(paneId: string, start: Start, launchedAt: number): Promise<StartStage> {
    const { probe, rows, clock, prompts } = this.sources
    const now = clock.now()
    const frame = rows(paneId).join('\n')
    if (frame !== start.frame) Object.assign(start, { frame, changedAt: now })
    const still = now - Math.max(start.changedAt, launchedAt)
    if (probe.asksHuman(paneId) || blockingDialog(frame)) return 'asking'

    if (prompts.isListening(paneId)) return 'ready'
    const shown = probe.promptReady(paneId)
    if (!shown) start.shownAt = undefined
    else start.shownAt ??= now
    const isUp =
      shown === null
        ? still >= PAUSE_MS || now - launchedAt >= UNREADABLE_MS
        : start.shownAt !== undefined && now - start.shownAt >= SHOWN_MS
    if (isUp && !(await probe.atShell(paneId))) {
      if (shown) prompts.noteListening(paneId)
      return 'ready'
    }
    if (still < ENDED_MS) return 'starting'
    if (now - start.judgedAt < JUDGE_MS) return start.judged
    start.judgedAt = now
    const hasDrawn = frame.trim() !== '' && start.changedAt - launchedAt > ECHO_MS
    if (await probe.atShell(paneId)) start.judged = 'ended'
    else start.judged = still >= (hasDrawn ? UNKNOWN_MS : SILENT_MS) ? 'asking' : 'starting'
    return start.judged
  }
}
