import type { Clock } from '#main/base/timing'
import { idOrNothing, objectOrEmpty, onlyObjects, textOrEmpty } from '#shared/base'
import { atomicJsonFile, type JsonStore } from '#shared/platform'
import { type ProgramWith, programCan } from '#shared/programs/harness'

/** A pane that goes on by itself once its limit has been reset. */
export interface LimitWait {
  paneId: string
  conversationId: string
  provider: ProgramWith<'limits'>
  sessionId: string
  /** The account that is at its limit; the pane itself may name none. */
  accountId?: string
  /** The model that is to go on, as far as it is known. */
  model?: string
  resetsAt: number
  fireAt: number
  armedAt: number
  /** The user chose it for this pane; any other is there because the settings say so. */
  byUser?: true
  /** how often the pane was not ready in a row */
  attempts?: number
  /** since when something holds it that only the user can change */
  closedSince?: number
}

/** A limit at which the user has called off what was to happen by itself. */
export interface CalledOff {
  paneId: string
  /** of the limit's notice */
  key: string
  /** The pane is not to wait for the reset either. */
  declined: boolean
}

/**
 * What only the user can change: his network rules leave no way out now, as without the VPN that he demands, or the pane would
 * go on for money and not by his subscription.
 */
export type HeldBy = 'network' | 'price'

/** `drop`: the wait makes no sense any more. `at`: no try before then is worth it. */
export type WaitOutcome = { status: 'done' | 'drop' } | { status: 'retry'; at?: number; heldBy?: HeldBy }

export interface LimitWaitsDeps {
  file: Pick<JsonStore<WaitFile>, 'load' | 'keep'>
  clock: Clock
  /** Has the pane go on, unless the wait was called off meanwhile. */
  fire(wait: LimitWait, signal: AbortSignal): Promise<WaitOutcome>
  /** The pane could not go on yet, and the wait has another time now. */
  postponed(wait: LimitWait): void
  /** Told once: what holds the pane does not pass by itself. */
  heldUp(wait: LimitWait, by: HeldBy): void
  /** The wait ended and the pane does not go on. `late`: it was due more than a day ago. */
  lost(wait: LimitWait, why: 'drop' | 'gaveUp' | 'late'): void
}

interface WaitFile {
  v: 1
  waits: LimitWait[]
  calledOff?: CalledOff[]
}

const HOUR_MS = 3_600_000
/** Vendors take a moment to reset a limit. Claude Code goes on by itself in its first minutes, and is left to it. */
const WAIT_GRACE_MS = { claude: 180_000, codex: 60_000 }
const RETRY_MS = 60_000
const MAX_ATTEMPTS = 30
/** Most VPNs connect anew by themselves within this time. Any other waits for the user. */
const HELD_UP_MS = 2 * RETRY_MS
/** A pane that went on a day late would only surprise the user. */
const STALE_MS = 24 * HOUR_MS
/** Timers stand still while the machine sleeps and do not follow its clock, so none runs for long. */
const MAX_TIMER_MS = 60_000

function normalizeWaitFile(value: unknown): WaitFile {
  const { waits, calledOff } = objectOrEmpty(value)
  const kept = (Array.isArray(waits) ? waits : []).flatMap((entry): LimitWait[] => {
    const { paneId, provider, resetsAt, fireAt, armedAt, attempts, closedSince, ...wait } = objectOrEmpty(entry)
    if (typeof paneId !== 'string' || !paneId || !programCan(provider, 'limits')) return []
    if (typeof resetsAt !== 'number' || typeof fireAt !== 'number') return []
    const [accountId, model] = [idOrNothing(wait.accountId), idOrNothing(wait.model)]
    return [
      {
        paneId,
        conversationId: textOrEmpty(wait.conversationId),
        provider,
        sessionId: textOrEmpty(wait.sessionId),
        ...(accountId && { accountId }),
        ...(model && { model }),
        resetsAt,
        fireAt,
        armedAt: typeof armedAt === 'number' ? armedAt : fireAt,
        ...(wait.byUser === true && { byUser: true as const }),
        ...(typeof attempts === 'number' && { attempts }),
        ...(typeof closedSince === 'number' && { closedSince }),
      },
    ]
  })
  const off = onlyObjects(calledOff).flatMap(({ paneId, key, declined }): CalledOff[] =>
    typeof paneId === 'string' && typeof key === 'string' ? [{ paneId, key, declined: declined === true }] : [],
  )
  return { v: 1, waits: kept, ...(off.length > 0 && { calledOff: off }) }
}

export const waitFile = (path: string) =>
  atomicJsonFile<WaitFile>(path, { fallback: () => ({ v: 1, waits: [] }), normalize: normalizeWaitFile })

/** One wait for each pane, or that there is to be none, written down at every change: it outlives the application. */
export class LimitWaits {
  private readonly waits = new Map<string, LimitWait>()
  private readonly off = new Map<string, CalledOff>()
  private readonly timers = new Map<string, { cancel(): void }>()
  private readonly firing = new Map<string, AbortController>()

  constructor(private readonly deps: LimitWaitsDeps) {}

  /** Takes up the waits of the last run. */
  async load(): Promise<void> {
    const now = this.deps.clock.now()
    const { waits, calledOff = [] } = await this.deps.file.load()
    for (const known of calledOff) if (!this.off.has(known.paneId)) this.off.set(known.paneId, known)
    for (const wait of waits) {
      // A wait that was armed while the file was read is newer.
      if (this.waits.has(wait.paneId)) continue
      if (now - wait.fireAt <= STALE_MS) this.waits.set(wait.paneId, wait)
      else this.deps.lost(wait, 'late')
    }
    if (this.waits.size < waits.length) this.save()
    this.poke()
  }

  get(paneId: string): LimitWait | undefined {
    return this.waits.get(paneId)
  }

  /** Replaces the pane's wait; answers when it fires. */
  arm(wait: Omit<LimitWait, 'fireAt' | 'armedAt' | 'attempts'>): number {
    const armedAt = this.deps.clock.now()
    const fireAt = Math.max(wait.resetsAt, armedAt) + WAIT_GRACE_MS[wait.provider]
    this.firing.get(wait.paneId)?.abort()
    this.keep({ ...wait, fireAt, armedAt })
    return fireAt
  }

  cancel(paneId: string): boolean {
    const known = this.waits.delete(paneId)
    this.firing.get(paneId)?.abort()
    this.stop(paneId)
    if (known) this.save()
    return known
  }

  callOff(limit: CalledOff): void {
    this.off.set(limit.paneId, limit)
    this.save()
  }

  /** The pane's last limit at which the user has called something off. */
  calledOff(paneId: string): CalledOff | undefined {
    return this.off.get(paneId)
  }

  /** The pane is no more. */
  forget(paneId: string): void {
    if (this.off.delete(paneId)) this.save()
  }

  /** Ends those that the settings no longer allow; answers their panes. */
  heed({ off, autoResume }: { off: boolean; autoResume: boolean }): string[] {
    const unwanted = [...this.waits.values()].filter(({ byUser }) => off || !(autoResume || byUser))
    return unwanted.map(({ paneId }) => paneId).filter((paneId) => this.cancel(paneId))
  }

  /** The machine was asleep, or its clock was set. */
  poke(): void {
    for (const wait of this.waits.values()) this.schedule(wait)
  }

  private keep(wait: LimitWait): void {
    this.waits.set(wait.paneId, wait)
    this.schedule(wait)
    this.save()
  }

  private stop(paneId: string): void {
    this.timers.get(paneId)?.cancel()
    this.timers.delete(paneId)
  }

  private schedule(wait: LimitWait): void {
    const { clock } = this.deps
    this.stop(wait.paneId)
    const ms = Math.min(Math.max(wait.fireAt - clock.now(), 0), MAX_TIMER_MS)
    const timer = clock.after(ms, () => {
      if (clock.now() < wait.fireAt) this.schedule(wait)
      else void this.fire(wait)
    })
    this.timers.set(wait.paneId, timer)
  }

  private async fire(wait: LimitWait): Promise<void> {
    const { paneId } = wait
    if (this.firing.has(paneId)) return
    const firing = new AbortController()
    this.firing.set(paneId, firing)
    const outcome = await this.deps.fire(wait, firing.signal).catch((): WaitOutcome => ({ status: 'retry' }))
    this.firing.delete(paneId)
    // The wait was cancelled or replaced meanwhile.
    const current = this.waits.get(paneId)
    if (current !== wait) return current && this.schedule(current)

    const now = this.deps.clock.now()
    // The VPN or the proxy may be away all night. That says nothing about the pane, so it is no failed try.
    const heldBy = outcome.status === 'retry' ? outcome.heldBy : undefined
    const closedSince = heldBy && (wait.closedSince ?? now)
    const isLate = closedSince !== undefined && now - closedSince > STALE_MS
    const attempts = (wait.attempts ?? 0) + (heldBy ? 0 : 1)
    if (outcome.status === 'retry' && attempts < MAX_ATTEMPTS && !isLate) {
      const { at = 0 } = outcome
      // A limit that lasts for hours more is a new wait, not one that fails.
      const fireAt = Math.max(at, now + RETRY_MS)
      const later = { ...wait, attempts: at - now > HOUR_MS ? 0 : attempts, closedSince, fireAt }
      this.keep(later)
      this.deps.postponed(later)
      if (!heldBy || closedSince === undefined) return
      // The try before, if that was held up too.
      const triedAt = wait.fireAt - RETRY_MS
      if (now - closedSince >= HELD_UP_MS && triedAt - closedSince < HELD_UP_MS) this.deps.heldUp(later, heldBy)
      return
    }
    this.cancel(paneId)
    if (isLate) this.deps.lost(wait, 'late')
    else if (outcome.status !== 'done') this.deps.lost(wait, outcome.status === 'drop' ? 'drop' : 'gaveUp')
  }

  private save(): void {
    const calledOff = [...this.off.values()]
    void this.deps.file.keep({ v: 1, waits: [...this.waits.values()], ...(calledOff.length > 0 && { calledOff }) })
  }
}
