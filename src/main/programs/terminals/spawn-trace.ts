import type { SpawnTimings } from './backend.ts'
import { appendTermDebug } from './debug-log.ts'

/** The trace is written after this time even if the program has printed no text. */
const TRACE_MAX_MS = 15_000

/** Times the steps between a page's request and the first text of the pane's program. */
export class SpawnTrace implements SpawnTimings {
  private readonly start = performance.now()
  private readonly marks: Record<string, unknown> = {}
  private timer?: NodeJS.Timeout
  private done = false
  /** the back-end reported the process */
  spawned = false

  constructor(
    private readonly paneId: string,
    private readonly info: object,
    private readonly write: (record: object) => void = appendTermDebug,
  ) {}

  mark(phase: string): void {
    if (!this.done && !(phase in this.marks)) this.marks[phase] = this.elapsed()
  }

  note(key: string, value: unknown): void {
    if (!this.done) this.marks[key] = value
  }

  time<T>(phase: string, step: () => T): T {
    const start = performance.now()
    try {
      return step()
    } finally {
      this.note(`${phase}Ms`, Math.round((performance.now() - start) * 10) / 10)
    }
  }

  started(): void {
    this.spawned = true
    if (!this.done) this.timer ??= setTimeout(() => this.flush('timeout'), TRACE_MAX_MS).unref()
  }

  flush(end: string): void {
    if (this.done) return
    this.done = true
    clearTimeout(this.timer)
    const { paneId: pane, info, marks } = this
    this.write({ ev: 'spawn', side: 'main', pane, ...info, ...marks, end, total: this.elapsed() })
  }

  private elapsed() {
    return Math.round(performance.now() - this.start)
  }
}
