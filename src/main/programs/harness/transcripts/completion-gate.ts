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
  /** a newer confirmation or a cancel replaces the token of the one under way */
  private readonly pending = new Map<string, symbol>()
  private readonly delivered = new Map<string, string>()

  constructor(
    private readonly emit: (paneId: string, turn: CompletedTurn) => void,
    private readonly clock: Clock,
  ) {}

  confirm(paneId: string, reader: TurnReader): void {
    const token = Symbol(paneId)
    this.pending.set(paneId, token)
    this.planTry(1, paneId, token, reader)
  }

  cancel(paneId: string): void {
    this.pending.delete(paneId)
  }

  /** The pane is gone. */
  forget(paneId: string): void {
    this.cancel(paneId)
    this.delivered.delete(paneId)
  }

  private planTry(count: number, paneId: string, token: symbol, reader: TurnReader) {
    if (count > GATE_FAST_TRIES + GATE_SLOW_TRIES) return this.cancel(paneId)
    this.clock.after(count <= GATE_FAST_TRIES ? GATE_FAST_MS : GATE_SLOW_MS, async () => {
      const current = () => this.pending.get(paneId) === token
      if (!current()) return
      const turn = await reader().catch(() => undefined)
      if (!current()) return
      if (!turn) return this.planTry(count + 1, paneId, token, reader)
      this.cancel(paneId)
      if (this.delivered.get(paneId) === turn.id) return
      this.delivered.set(paneId, turn.id)
      this.emit(paneId, turn)
    })
  }
}
