import { OutputBatch } from './batch.ts'

/** One message to the pages per display frame is plenty, and a busy pane stays cheap. */
const BATCH_MS = 8

/** Characters in flight above which the source is paused, and below which it goes on. */
export const FLOW_HIGH = 524288
export const FLOW_LOW = 131072

/** A page that never acknowledges cannot hold a program back for longer. */
export const FLOW_FAILSAFE_MS = 5000

/** Counts the characters sent to the pages and those that they have drawn. */
class FlowGate {
  sent = 0
  acked = 0

  /** The new total: the number of the batch. */
  onSend(length: number): number {
    this.sent += length
    return this.sent
  }

  onAck(seq: number): void {
    if (Number.isFinite(seq)) this.acked = Math.max(this.acked, Math.min(seq, this.sent))
  }

  inFlight(): number {
    return this.sent - this.acked
  }

  shouldPause(): boolean {
    return this.inFlight() > FLOW_HIGH
  }

  shouldResume(): boolean {
    return this.inFlight() < FLOW_LOW
  }

  /** Everything sent so far counts as delivered. */
  reset(): void {
    this.acked = this.sent
  }
}

export interface FlowSink {
  /** `seq` is the number of characters sent so far, this batch included. */
  send(data: string, seq: number): void
  pause(): void
  resume(): void
}

/** Carries one pane's output to the pages: batched, numbered, and held back while they fall behind. */
export class PaneFlow {
  private readonly gate = new FlowGate()
  private readonly batch = new OutputBatch(BATCH_MS, (data) => this.sendBatch(data))
  private failsafe: NodeJS.Timeout | undefined
  private paused = false
  /** Characters taken in so far: the number of the last batch, once it is sent. */
  total = 0

  constructor(private readonly sink: FlowSink) {}

  push(data: string): void {
    this.total += data.length
    this.batch.push(data)
  }

  ack(seq: number): void {
    this.gate.onAck(seq)
    if (this.paused && this.gate.shouldResume()) this.resume()
  }

  resetFlow(): void {
    this.gate.reset()
    if (this.paused) this.resume()
  }

  /** Sends what is pending. Output that still comes after a kill is carried on; dispose again at the exit. */
  dispose(): void {
    this.batch.flush()
    clearTimeout(this.failsafe)
  }

  private sendBatch(data: string): void {
    this.sink.send(data, this.gate.onSend(data.length))
    if (!this.paused && this.gate.shouldPause()) this.pause()
  }

  private pause(): void {
    this.paused = true
    clearTimeout(this.failsafe)
    ignoreErrors(() => this.sink.pause())
    this.failsafe = setTimeout(() => this.resetFlow(), FLOW_FAILSAFE_MS)
  }

  private resume(): void {
    this.paused = false
    clearTimeout(this.failsafe)
    ignoreErrors(() => this.sink.resume())
  }
}

/** The source may be gone already; the flow goes on without it. */
function ignoreErrors(step: () => void): void {
  try {
    step()
  } catch {}
}
