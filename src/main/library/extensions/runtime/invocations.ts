import { randomUUID } from 'node:crypto'
import type { ExtensionInvocation } from '#bridge'

const LIMIT_MS = 60_000

interface Pending {
  resolve(value: unknown): void
  reject(error: Error): void
  leftMs: number
  /** Present while the call's time runs. */
  clock?: { timer: NodeJS.Timeout; since: number }
}

/** Handlers that run in the hidden page. Each may take a minute, not counting the user's own time to think. */
export class Invocations {
  private readonly pending = new Map<string, Pending>()
  private questions = 0

  constructor(
    private readonly send: (invocation: ExtensionInvocation) => void,
    private readonly tookTooLong: () => void,
  ) {}

  get size(): number {
    return this.pending.size
  }

  run(kind: ExtensionInvocation['kind'], id: string, input: unknown): Promise<unknown> {
    const requestId = randomUUID()
    return new Promise((resolve, reject) => {
      this.pending.set(requestId, { resolve, reject, leftMs: LIMIT_MS })
      if (this.questions === 0) this.startClock(requestId)
      this.send({ requestId, kind, id, input })
    })
  }

  /** What nobody waits for is ignored. */
  finish(requestId: string, outcome: { value: unknown } | { error: Error }): void {
    const call = this.pending.get(requestId)
    if (!call) return
    this.pending.delete(requestId)
    clearTimeout(call.clock?.timer)
    if ('error' in outcome) call.reject(outcome.error)
    else call.resolve(outcome.value)
  }

  fail(error: Error): void {
    for (const requestId of [...this.pending.keys()]) this.finish(requestId, { error })
  }

  /** Stops the clocks until the returned function is called. */
  questionOpen(): () => void {
    if (this.questions++ === 0) for (const call of this.pending.values()) this.stopClock(call)
    let open = true
    return () => {
      if (!open) return
      open = false
      if (--this.questions === 0) for (const requestId of this.pending.keys()) this.startClock(requestId)
    }
  }

  private startClock(requestId: string) {
    const call = this.pending.get(requestId)!
    const expire = () => {
      const error = new Error('Время выполнения истекло; результат операции может быть неизвестен')
      this.finish(requestId, { error })
      this.tookTooLong()
    }
    call.clock = { timer: setTimeout(expire, call.leftMs), since: performance.now() }
  }

  private stopClock(call: Pending) {
    if (!call.clock) return
    clearTimeout(call.clock.timer)
    call.leftMs -= performance.now() - call.clock.since
    call.clock = undefined
  }
}
