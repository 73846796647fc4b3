import type { ProgramEnd } from '#shared/programs/terminals'
import { OutputBatch } from './batch.ts'
import { FLOW_FAILSAFE_MS } from './flow.ts'
import { PaneProgram } from './pane-program.ts'
import { DEFAULT_PROFILE, type ListedSession } from './protocol.ts'
import { SizeMarks } from './size-marks.ts'
import type { PtySpawnSpec } from './spec.ts'
import { TermModeTracker } from './term-modes.ts'

/** Output is batched for this long: too short to notice, but a busy terminal needs far fewer messages. */
const BATCH_MS = 2

export interface SessionEvents {
  /** A batch of output; false when some client did not take it at once. */
  send(data: string): boolean
  launched(): void
  exit(end: ProgramEnd): void
}

/** One pane's program in the daemon. */
export class DaemonSession {
  readonly paneId: string
  readonly profile: string
  /** How much of the output the pane's history on the disk holds; only the client knows. */
  saved: number | undefined
  private readonly program: PaneProgram
  private readonly modes = new TermModeTracker()
  private readonly sizes: SizeMarks
  private readonly batch: OutputBatch
  /** The connection that asked to hold the output back. */
  private pausedBy: object | undefined
  /** Ends a hold that a full socket caused; set while it lasts. */
  private socketHold: NodeJS.Timeout | undefined
  private paused = false

  /** Throws when the program cannot be started. */
  constructor(spec: PtySpawnSpec, events: SessionEvents) {
    this.paneId = spec.paneId
    this.profile = spec.profile || DEFAULT_PROFILE
    this.sizes = new SizeMarks(spec.cols, spec.rows)
    this.batch = new OutputBatch(BATCH_MS, (data) => {
      if (!events.send(data)) this.holdForSocket()
    })
    this.program = new PaneProgram(spec, {
      output: (data) => {
        this.modes.feed(data)
        this.sizes.advance(data.length)
        this.batch.push(data)
      },
      launched: events.launched,
      exit: (end) => {
        this.batch.flush()
        clearTimeout(this.socketHold)
        events.exit(end)
      },
    })
  }

  /** Call once the session is registered. */
  begin(spec: PtySpawnSpec): void {
    this.program.begin(spec)
  }

  get stopping(): boolean {
    return this.program.stopping !== undefined
  }

  write(data: string | Buffer): void {
    this.program.write(data)
  }

  sendText(text: string, enter: boolean): void {
    this.program.sendText(text, enter)
  }

  resize(cols: number, rows: number): void {
    if (this.program.resize(cols, rows)) this.sizes.note(cols, rows, this.program.buffer.length)
  }

  kill(): Promise<void> {
    this.batch.flush()
    return this.program.kill()
  }

  list(): ListedSession {
    // What the buffer holds must not follow the list once more as new output.
    this.batch.flush()
    const buffer = this.program.buffer.toString()
    return {
      paneId: this.paneId,
      profile: this.profile,
      buffer,
      sizes: this.sizes.inBuffer(buffer.length),
      modes: this.modes.restorePrefix(),
      total: this.sizes.total,
      saved: this.saved,
    }
  }

  /** A client's pages have fallen behind. */
  pause(client: object): void {
    this.pausedBy = client
    this.applyPause()
  }

  /** Resumes output that this client paused; without an argument, whichever client paused it. */
  resume(client = this.pausedBy): void {
    if (client !== this.pausedBy) return
    this.pausedBy = undefined
    this.applyPause()
  }

  socketDrained(): void {
    clearTimeout(this.socketHold)
    this.socketHold = undefined
    this.applyPause()
  }

  private holdForSocket(): void {
    this.socketHold ??= setTimeout(() => this.socketDrained(), FLOW_FAILSAFE_MS)
    this.applyPause()
  }

  private applyPause(): void {
    const pause = this.pausedBy !== undefined || this.socketHold !== undefined
    if (pause === this.paused) return
    this.paused = pause
    if (pause) this.program.process.pause()
    else this.program.process.resume()
  }
}
