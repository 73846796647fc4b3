/**
 * Characters of one message. V8 keeps longer strings in its large-object space, which makes each character cost
 * up to thirty times as much on every step of the way; escape sequences still have room to grow in the JSON.
 */
const MAX_MESSAGE = 32768

/**
 * Gathers pieces of output and sends them joined, once per interval. After a quiet one the next piece leaves
 * on the next turn of the event loop, so that the echo of a key never waits for a timer.
 */
export class OutputBatch {
  private pieces: string[] = []
  private timer: NodeJS.Timeout | undefined
  private turn: NodeJS.Immediate | undefined
  private lastFlush = Number.NEGATIVE_INFINITY

  constructor(
    private readonly windowMs: number,
    private readonly send: (data: string) => void,
  ) {}

  push(data: string): void {
    this.pieces.push(data)
    if (this.timer || this.turn) return
    const quiet = performance.now() - this.lastFlush
    if (quiet >= this.windowMs) this.turn = setImmediate(this.flush)
    else this.timer = setTimeout(this.flush, this.windowMs - quiet)
  }

  /** Sends what is pending now. */
  readonly flush = (): void => {
    clearTimeout(this.timer)
    clearImmediate(this.turn)
    this.timer = this.turn = undefined
    if (this.pieces.length === 0) return
    const { pieces } = this
    this.pieces = []
    this.lastFlush = performance.now()
    let from = 0
    let length = 0
    for (const [at, piece] of pieces.entries()) {
      if (length > 0 && length + piece.length > MAX_MESSAGE) {
        this.send(joined(pieces, from, at))
        from = at
        length = 0
      }
      length += piece.length
    }
    this.send(joined(pieces, from, pieces.length))
  }
}

/** A single piece goes on without a copy. */
const joined = (pieces: string[], from: number, to: number): string =>
  to - from === 1 ? pieces[from]! : pieces.slice(from, to).join('')
