import { withDeadline } from '#shared/base'
import { BrowserCommandError } from './types.ts'

const DROPPED = 'команда отменена: очередь вкладки сброшена'

const takenOver = (until: number) =>
  new BrowserCommandError(
    'human_took_over',
    `управление перехвачено человеком — агенту сюда нельзя ещё ${Math.max(1, Math.ceil((until - Date.now()) / 1000))} с`,
  )

/** The commands of a tab, one at a time, until the human wants the tab for himself. */
export class Turns {
  private readonly waiting = new Set<AbortController>()
  private running: AbortController | undefined
  private last: Promise<unknown> = Promise.resolve()
  private lockedUntil = 0
  private ended = false
  /** When the last command ended. */
  endedAt = Number.NEGATIVE_INFINITY

  /** `onBusy`: yes when a command starts, no when it has ended. `whenLate`: what an agent may do about a silent page. */
  constructor(
    private readonly onBusy: (busy: boolean) => void,
    private readonly whenLate: () => string,
  ) {}

  get busy(): boolean {
    return this.running !== undefined
  }

  /**
   * The job is left alone after `ms`, or when its signal aborts: it must end by itself then. Until `mayStart` has resolved,
   * it stands in the queue, and the tab is nobody's.
   */
  async run<T>(
    ms: number,
    job: (signal: AbortSignal) => Promise<T>,
    mayStart?: (signal: AbortSignal) => Promise<void>,
  ): Promise<T> {
    if (this.ended) throw new BrowserCommandError('closed', 'вкладка закрыта')
    if (Date.now() < this.lockedUntil) throw takenOver(this.lockedUntil)
    const turn = new AbortController()
    const { signal } = turn
    const stopped = new Promise<never>((_resolve, reject) =>
      signal.addEventListener('abort', () => reject(signal.reason)),
    )
    stopped.catch(() => {}) // told to the caller below
    this.waiting.add(turn)
    const work = this.last.then(async () => {
      signal.throwIfAborted()
      await mayStart?.(signal)
      signal.throwIfAborted()
      this.waiting.delete(turn)
      this.running = turn
      this.onBusy(true)
      try {
        const late = () => {
          const reason = `страница не ответила за ${Math.round(ms / 1000)} с — ${this.whenLate()}`
          turn.abort(new BrowserCommandError('timeout', reason))
          return stopped
        }
        return await withDeadline(Promise.race([job(signal), stopped]), ms, late)
      } finally {
        this.running = undefined
        this.endedAt = Date.now()
        this.onBusy(false)
      }
    })
    this.last = work.catch(() => {})
    try {
      return await Promise.race([work, stopped])
    } finally {
      this.waiting.delete(turn)
    }
  }

  takeOver(ms: number): void {
    this.lockedUntil = Date.now() + ms
    this.drop()
    this.running?.abort(takenOver(this.lockedUntil))
  }

  /** `isGone`: the page has closed itself, perhaps in answer to the running command, which then ends well. */
  end(isGone = false): void {
    this.ended = true
    this.drop()
    if (!isGone) this.running?.abort(new BrowserCommandError('cancelled', DROPPED))
  }

  private drop() {
    for (const turn of this.waiting) turn.abort(new BrowserCommandError('cancelled', DROPPED))
  }
}
