import type { Clock } from '#main/base/timing'
import { objectOrEmpty } from '#shared/base'
import type { AgentStatus, TurnAgent, TurnOffer } from '#shared/programs/harness'
import { HARNESS_CAPS, isHarnessId } from '#shared/programs/harness'

/** A turn cut off by an update goes on by itself for an hour; after that the user is asked. */
const RESUME_TTL_MS = 60 * 60_000
const OFFER_TTL_MS = 3 * 24 * 60 * 60_000
/** While an update ends the application, what was kept for the next start stays as the update left it. */
export const FREEZE_MS = 120_000
const CLOCK_SLACK_MS = 60_000

export const isTurnAgent = (agent: unknown): agent is TurnAgent => isHarnessId(agent) && HARNESS_CAPS[agent].turnResume

export interface TurnEntry {
  agent: TurnAgent
  /** when the agent was last seen at work */
  seenAt: number
  /** The agent has asked the human something, and has no answer. */
  asks?: true
}

export interface TurnFile {
  v: 1
  panes: Record<string, TurnEntry>
  offer: Record<string, TurnEntry>
  /** written before an update: its turns go on without a question */
  update?: true
}

export interface TurnStore {
  /** The file's content, not validated. */
  read(): unknown
  write(file: TurnFile): void
  remove(): void
}

export interface TurnResumeDeps {
  store: TurnStore
  clock: Pick<Clock, 'now'>
  /** The offers changed. */
  onOffer(): void
}

type Turns = Map<string, TurnEntry>

/** Remembers which panes had a turn under way, so that it can go on after a restart. */
export class TurnResume {
  private readonly working: Turns = new Map()
  /** to go on once the pane's process has started */
  private readonly pending: Turns = new Map()
  private readonly offered: Turns = new Map()
  /** under way when the last run ended */
  private left: Turns = new Map()
  private frozenUntil = 0
  /** What goes on after the update, whatever its end does to the programs. */
  private readonly frozen: Turns = new Map()
  /** Of these, the turns that have come to their own end since. */
  private readonly over = new Set<string>()
  /** The file lacks what changed while it was frozen. */
  private behind = false
  private closed = false

  constructor(private readonly deps: TurnResumeDeps) {}

  /** Reads what the last run left; answers the panes that go on by themselves. */
  load(): string[] {
    const file = objectOrEmpty(this.readStore())
    for (const [paneId, entry] of this.freshEntries(file.offer, OFFER_TTL_MS)) this.offered.set(paneId, entry)
    const goesOn = new Map(file.update === true ? this.freshEntries(file.panes, RESUME_TTL_MS) : [])
    this.left = new Map(this.freshEntries(file.panes, OFFER_TTL_MS))
    for (const [paneId, entry] of this.left) {
      if (goesOn.has(paneId)) this.offered.delete(paneId)
      else this.offered.set(paneId, entry)
    }
    for (const [paneId, entry] of goesOn) this.pending.set(paneId, entry)
    this.write()
    return this.pendingIds()
  }

  status(paneId: string, status: AgentStatus, agent: TurnAgent): void {
    if (!paneId) return
    if (status !== 'working') {
      this.exited(paneId)
      return
    }
    const before = this.working.get(paneId)
    this.working.set(paneId, { agent, seenAt: this.deps.clock.now() })
    const withdrawn = this.offered.delete(paneId)
    if (this.over.delete(paneId)) this.write(true)
    if (before?.agent !== agent || before.asks || withdrawn) this.write()
    if (withdrawn) this.deps.onOffer()
  }

  /** The agent asks the human something in the middle of its turn. */
  asks(paneId: string): void {
    const entry = this.working.get(paneId)
    if (!entry || entry.asks) return
    this.working.set(paneId, { ...entry, asks: true })
    this.write()
  }

  /** The turn has brought its answer, or the user has stopped it: this is no work of an update that ends the programs. */
  ended(paneId: string): void {
    if (!this.isFrozen() || !this.frozen.has(paneId)) return
    this.over.add(paneId)
    this.write(true)
  }

  /** The pane's process ended normally, which interrupts nothing. */
  exited(paneId: string): void {
    if (this.working.delete(paneId)) this.write()
  }

  /** The pane's process was lost together with the terminal daemon, or is about to be replaced. */
  interrupted(paneId: string): void {
    const entry = this.working.get(paneId)
    if (!entry) return
    this.working.delete(paneId)
    this.pending.set(paneId, entry)
    this.write()
  }

  /** The turn of this same agent is to go on in the pane. It stays so until `settle`: the program may end before it is told. */
  isPending(paneId: string, agent: TurnAgent): boolean {
    return this.pending.get(paneId)?.agent === agent
  }

  /** The turn that is to go on in the pane was cut off at a question. */
  hasAsked(paneId: string): boolean {
    return this.pending.get(paneId)?.asks === true
  }

  /** The pane's turn has gone on, or never will. */
  settle(paneId: string): void {
    if (this.pending.delete(paneId)) this.write()
  }

  /** The pane's process outlived the restart. True when its turn was under way before, and thus was not cut off. */
  outlived(paneId: string): boolean {
    const entry = this.left.get(paneId)
    this.drop(paneId)
    if (!entry) return false
    this.working.set(paneId, entry)
    this.write()
    return true
  }

  /** The pane is gone, or its program runs already. */
  drop(paneId: string): void {
    const wasPending = this.pending.delete(paneId)
    const wasOffered = this.offered.delete(paneId)
    if (wasPending || wasOffered) this.write()
    if (wasOffered) this.deps.onOffer()
  }

  pendingIds(): string[] {
    return [...this.pending.keys()]
  }

  offers(): TurnOffer[] {
    return [...this.offered]
      .map(([paneId, { agent, seenAt }]) => ({ paneId, agent, at: seenAt }))
      .sort((one, other) => one.at - other.at)
  }

  /** The user wants these to go on; the offers that he did not choose lapse. Answers the panes taken. */
  accept(paneIds: readonly string[]): string[] {
    const taken = [...this.offered].filter(([paneId]) => paneIds.includes(paneId))
    for (const [paneId, entry] of taken) this.pending.set(paneId, { ...entry, seenAt: this.deps.clock.now() })
    this.dismiss()
    return taken.map(([paneId]) => paneId)
  }

  dismiss(): void {
    if (this.offered.size === 0) return
    this.offered.clear()
    this.write()
    this.deps.onOffer()
  }

  /** Keeps the file's times close to the present: ages count from an interruption, not from the turn's start. */
  heartbeat(): void {
    if (this.working.size > 0 || this.behind) this.write()
  }

  /** An update is about to end the application. Answers how many panes will go on after it. */
  freeze(): number {
    this.frozenUntil = this.deps.clock.now() + FREEZE_MS
    this.frozen.clear()
    this.over.clear()
    for (const [paneId, entry] of [...this.pending, ...this.working]) this.frozen.set(paneId, entry)
    this.write(true)
    return this.frozen.size
  }

  /** The application quits: pane exits from now on do not count as finished turns. */
  close(): void {
    this.write()
    this.closed = true
  }

  private isFrozen(): boolean {
    return this.deps.clock.now() < this.frozenUntil
  }

  private write(evenFrozen = false) {
    const { store, clock } = this.deps
    const frozen = this.isFrozen()
    this.behind = frozen
    if (this.closed || (frozen && !evenFrozen)) return
    for (const entry of this.working.values()) entry.seenAt = clock.now()
    const panes = new Map(frozen ? this.frozen : [...this.pending, ...this.working])
    if (frozen) for (const paneId of this.over) panes.delete(paneId)
    const offer = [...this.offered].filter(([paneId]) => !panes.has(paneId))
    try {
      if (panes.size + offer.length === 0) store.remove()
      else {
        store.write({
          v: 1,
          panes: Object.fromEntries(panes),
          offer: Object.fromEntries(offer),
          ...(frozen && { update: true }),
        })
      }
    } catch (error) {
      console.warn('[turn-resume] прерванные задачи не записаны:', error)
    }
  }

  private readStore(): unknown {
    try {
      return this.deps.store.read()
    } catch {
      return undefined // a damaged file holds no turns
    }
  }

  private freshEntries(value: unknown, ttlMs: number): [string, TurnEntry][] {
    const now = this.deps.clock.now()
    return Object.entries(objectOrEmpty(value)).flatMap(([paneId, entry]) => {
      const { agent, seenAt, asks } = objectOrEmpty(entry)
      if (!isTurnAgent(agent) || typeof seenAt !== 'number') return []
      if (seenAt < now - ttlMs || seenAt > now + CLOCK_SLACK_MS) return []
      return [[paneId, { agent, seenAt, ...(asks === true && { asks }) }]]
    })
  }
}
