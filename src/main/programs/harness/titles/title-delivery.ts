const MAX_ATTEMPTS = 16
const LONGEST_DELAY_MS = 15_000

interface Delivery<T> {
  value: T
  /** failed tries so far */
  attempts: number
  nextAt: number
  trying: boolean
}

/** Sends a pane's value to the main window, and retries with backoff. A newer value replaces an older one. */
export class TitleDelivery<T = string> {
  private readonly pending = new Map<string, Delivery<T>>()
  private timer?: NodeJS.Timeout
  private timerAt = Number.POSITIVE_INFINITY

  constructor(private readonly send: (paneId: string, value: T) => Promise<unknown>) {}

  push(paneId: string, value: T): void {
    const delivery: Delivery<T> = { value, attempts: 0, nextAt: 0, trying: false }
    this.pending.set(paneId, delivery)
    void this.deliver(paneId, delivery)
  }

  private async deliver(paneId: string, delivery: Delivery<T>) {
    const isPending = () => this.pending.get(paneId) === delivery
    delivery.trying = true
    try {
      await this.send(paneId, delivery.value)
      if (isPending()) this.pending.delete(paneId)
    } catch {
      // The window is not there yet or has not loaded the pane: that is what the tries are for.
      delivery.trying = false
      delivery.attempts++
      if (!isPending()) return
      if (delivery.attempts >= MAX_ATTEMPTS) {
        this.pending.delete(paneId)
        return
      }
      delivery.nextAt = performance.now() + retryDelay(delivery.attempts)
      this.plan()
    }
  }

  /** One timer, armed for the earliest try. */
  private plan() {
    const waiting = [...this.pending.values()].filter(({ attempts, trying }) => attempts > 0 && !trying)
    const nextAt = Math.min(...waiting.map((delivery) => delivery.nextAt))
    if (nextAt >= this.timerAt) return
    clearTimeout(this.timer)
    this.timerAt = nextAt
    this.timer = setTimeout(() => this.retryDue(), Math.max(0, nextAt - performance.now())).unref()
  }

  private retryDue() {
    this.timerAt = Number.POSITIVE_INFINITY
    const now = performance.now()
    for (const [paneId, delivery] of this.pending) {
      if (delivery.attempts > 0 && !delivery.trying && delivery.nextAt <= now) void this.deliver(paneId, delivery)
    }
    this.plan()
  }
}

/** 1, 1, 2, 2, 4, 4, 8, 8, then 15 seconds. */
const retryDelay = (failures: number): number => Math.min(LONGEST_DELAY_MS, 1000 * 2 ** Math.floor((failures - 1) / 2))
