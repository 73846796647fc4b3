import type { Clock } from '#main/base/timing'
import type { CompletedTurn } from './claude-transcript.ts'

/** Most answers are on the disk at once; a long one, or a busy disk, gets ten minutes in all. */
const GATE_FAST_TRIES = 40
const GATE_FAST_MS = 500
const GATE_SLOW_TRIES = 116
const GATE_SLOW_MS = 5000

type TurnReader = () => Promise<CompletedTurn | undefined>

/** Holds back the end of a turn until its answer can be read, and lets every answer through once. */
export class CompletionGate {
  /** a newer confirmation or a cancel replaces the reader of the one under way */
  private readonly pending = new Map<string, TurnReader>()
  private readonly delivered = new Map<string, string>()

  constructor(
    private readonly emit: (paneId: string, turn: CompletedTurn) => void,
    private readonly clock: Clock,
  ) {}

  confirm(paneId: string, reader: TurnReader): void {
    this.pending.set(paneId, reader)
    this.planTry(1, paneId, reader)
  }

  /** The program has gone on: an answer that still can't be read was none. */
  async lookOnceMore(paneId: string): Promise<void> {
    const reader = this.pending.get(paneId)
    this.cancel(paneId)
    const turn = await reader?.().catch(() => undefined)
    if (turn) this.deliver(paneId, turn)
  }

  cancel(paneId: string): void {
    this.pending.delete(paneId)
  }

  /** The pane is gone. */
  forget(paneId: string): void {
    this.cancel(paneId)
    this.delivered.delete(paneId)
  }

  private planTry(count: number, paneId: string, reader: TurnReader) {
    if (count > GATE_FAST_TRIES + GATE_SLOW_TRIES) return this.cancel(paneId)
    this.clock.after(count <= GATE_FAST_TRIES ? GATE_FAST_MS : GATE_SLOW_MS, async () => {
      const current = () => this.pending.get(paneId) === reader
      if (!current()) return
      const turn = await reader().catch(() => undefined)
      if (!current()) return
      if (!turn) return this.planTry(count + 1, paneId, reader)
      this.cancel(paneId)
      this.deliver(paneId, turn)
    })
  }

  private deliver(paneId: string, turn: CompletedTurn) {
    if (this.delivered.get(paneId) === turn.id) return
    this.delivered.set(paneId, turn.id)
    this.emit(paneId, turn)
  }
}
