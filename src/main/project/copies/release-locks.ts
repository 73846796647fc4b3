const MINUTE = 60_000
/** An agent that forgot to say `done` holds up the others for this long. */
const HOLD_MS = 40 * MINUTE
/** A pane keeps its place only by asking again. */
const WAIT_SEEN_MS = 3 * MINUTE
const POLL_MS = 1000

interface Queue {
  lock?: { holder: string; since: number; touched: number }
  /** when each waiting pane last asked, in the order of arrival */
  waiting: Map<string, number>
}

export interface Waiting {
  /** from 1 */
  position: number
  /** or the first who waits, when the turn is free */
  holder: string
  since: number
}

/** Whose turn it is to release, for each repository. Nothing of it outlives the application. */
export class ReleaseLocks {
  private readonly queues = new Map<string, Queue>()

  constructor(private readonly alive: (paneId: string) => boolean) {}

  /** Answers nothing once the pane has the turn, else where it stands when the time is up or the turn is not wanted. */
  async acquire(key: string, paneId: string, waitMs: number, wanted = () => true): Promise<Waiting | undefined> {
    const deadline = Date.now() + waitMs
    for (;;) {
      const waiting = this.tryAcquire(key, paneId)
      if (!waiting || Date.now() + POLL_MS > deadline) return waiting
      await new Promise((resolve) => setTimeout(resolve, POLL_MS))
      if (!this.alive(paneId) || !wanted()) return waiting
    }
  }

  /** The holder is still at work. */
  touch(key: string, paneId: string): void {
    const lock = this.queues.get(key)?.lock
    if (lock?.holder === paneId) lock.touched = Date.now()
  }

  /** True when the pane had the turn. */
  release(key: string, paneId: string): boolean {
    const queue = this.queues.get(key)
    if (queue?.lock?.holder !== paneId) return false
    queue.lock = undefined
    return true
  }

  /** The pane leaves every queue; true when it had a turn. */
  forget(paneId: string): boolean {
    for (const { waiting } of this.queues.values()) waiting.delete(paneId)
    return [...this.queues.keys()].filter((key) => this.release(key, paneId)).length > 0
  }

  view(key: string) {
    const { lock, waiting } = this.pruned(key)
    return { lock, waiting: [...waiting.keys()] }
  }

  private tryAcquire(key: string, paneId: string): Waiting | undefined {
    const now = Date.now()
    const queue = this.pruned(key)
    const [first = paneId] = queue.waiting.keys()
    const { holder = first, since = now } = queue.lock ?? {}
    if (holder === paneId) {
      queue.lock = { holder, since, touched: now }
      queue.waiting.delete(paneId)
      return undefined
    }
    queue.waiting.set(paneId, now)
    return { position: [...queue.waiting.keys()].indexOf(paneId) + 1, holder, since }
  }

  private pruned(key: string): Queue {
    const queue: Queue = this.queues.get(key) ?? { waiting: new Map() }
    this.queues.set(key, queue)
    const isVoid = (paneId: string, last: number, limit: number) => Date.now() - last > limit || !this.alive(paneId)
    if (queue.lock && isVoid(queue.lock.holder, queue.lock.touched, HOLD_MS)) queue.lock = undefined
    for (const [paneId, seen] of queue.waiting) if (isVoid(paneId, seen, WAIT_SEEN_MS)) queue.waiting.delete(paneId)
    return queue
  }
}
