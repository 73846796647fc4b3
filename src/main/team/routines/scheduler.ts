import { renewTimeZone } from '#main/base/timing'
import { clamp, settledWithin } from '#shared/base'
import { userMessage } from '#shared/platform'
import { INTERRUPTED } from '#shared/programs/chats'
import { nextRun, type Routine, type RoutineRun, type RunStatus } from '#shared/team/teammates'
import { RESTARTED, shortError } from './record.ts'
import type { RoutineProgress, RoutinesStore } from './store.ts'

/** Found due later than this, as after a long sleep, a run is recorded as missed. */
const MISS_WINDOW_MS = 15 * 60_000
const [SHORTEST_WAIT_MS, LONGEST_WAIT_MS] = [1000, 60_000]
/** A run that can't begin yet is tried again after this time. */
const RETRY_MS = 10_000
/** After a sleep the network comes back late, and a VPN later still. The look at them may be wrong, so no run waits longer. */
const NETWORK_WAIT_MS = 2 * 60_000
/** A start that takes longer goes on by itself, and no other routine waits for it. */
const LAUNCH_WAIT_MS = 30_000
/** A run that did not take place and is followed sooner by the next one is not worth a call. */
const SOON_MS = 60 * 60_000
/** A run that fails like the one before calls nobody: all night long, a limit would do so every few minutes. */
const KNOWN_MS = 2 * SOON_MS
/** How a refusal begins that comes only from too many chats at work. */
const TOO_MANY = 'одновременно'

export interface SchedulerDeps {
  store: RoutinesStore
  /** Whether routines start by themselves. */
  enabled(): boolean
  /** Opens a chat with the routine's instruction. Of `knownFailure` the user has just heard. */
  run(routine: Routine, runId: string, knownFailure?: string): Promise<{ chatId: string }>
  /** Whether another chat could begin: only so many work at once. */
  hasPlace(): boolean
  /** Whether the model service of the routine's agent can be reached. */
  isServed(routine: Routine): Promise<boolean>
  /** Whether a run that is recorded as running still is. */
  isRunActive(run: RoutineRun): boolean
  /** The user may want to make up for a run that did not take place. */
  missed(routine: Routine, reason: string): void
}

const lastSeen = ({ runs: [last], updatedAt }: Routine): number =>
  Math.max(last?.endedAt ?? last?.startedAt ?? 0, updatedAt)

/**
 * Whether the clock was wrong when the routine was last seen, as it is when another system has set it. Its next run is
 * wrong then too. A small correction does not count: it would repeat a run.
 */
const wasAhead = (routine: Routine, now: number): boolean => lastSeen(routine) - now > MISS_WINDOW_MS

const isSameDay = (one: number, other: number) => new Date(one).toDateString() === new Date(other).toDateString()

/** A run comes at its hour wherever the user is: one to come that was set in another time zone is set anew. */
function dueTime(routine: Routine, now: number): number | undefined {
  const { schedule, nextRunAt, lastRunAt = 0 } = routine
  if (!nextRunAt || nextRunAt <= now || schedule.kind === 'interval') return nextRunAt
  if (nextRun(schedule, nextRunAt - 1) === nextRunAt) return nextRunAt
  const due = nextRun(schedule, Math.min(lastSeen(routine), now))
  // Who has flown west has had the run of that day by the clock at home. If it is still to come, the last one was by hand.
  const hasRun =
    due !== undefined && schedule.kind !== 'cron' && isSameDay(due, lastRunAt) && !isSameDay(due, nextRunAt)
  return hasRun ? nextRun(schedule, due) : due
}

const stamp = (now: number) => `run-${now.toString(36)}`
const randomLetters = () => Math.random().toString(36).slice(2, 6).padEnd(4, '0')

/** Starts the runs of routines when they are due, as long as the application runs. */
export class RoutineScheduler {
  /** Nothing before the start. */
  private isStarted?: boolean
  private isChecking = false
  /** The last check found routines turned off. */
  private wasOff = false
  private checkedAt = 0
  /** When a check found that the computer had slept, or the application not yet run. */
  private awakeSince = 0
  private timer?: NodeJS.Timeout

  constructor(private readonly deps: SchedulerDeps) {}

  async start(): Promise<void> {
    if (this.isStarted !== undefined) return
    this.isStarted = true
    await this.poke()
  }

  stop(): void {
    this.isStarted = false
    clearTimeout(this.timer)
  }

  /** Looks at once: a routine has changed, or the machine was asleep. */
  async poke(): Promise<void> {
    if (!this.isStarted || this.isChecking) return
    this.isChecking = true
    try {
      await this.deps.store.init()
      renewTimeZone()
      const now = Date.now()
      if (now - this.checkedAt > 2 * LONGEST_WAIT_MS) this.awakeSince = now
      this.checkedAt = now
      for (const { id } of this.deps.store.list()) this.takeUpRuns(id)
      for (const { id } of this.deps.store.list()) await this.attend(id, now)
      this.wasOff = !this.deps.enabled()
    } catch (error) {
      console.error('[routines] проверка расписаний:', error)
    } finally {
      this.isChecking = false
      this.arm()
    }
  }

  /** Outside the schedule, and also for a routine that is paused. */
  async runNow(id: string): Promise<{ chatId: string }> {
    const { store } = this.deps
    await store.init()
    const routine = store.get(id)
    if (!routine) throw new Error('рутина не найдена')
    return this.launch(routine, Date.now(), {})
  }

  /** The chat of a run has ended its turn. A quit ends turns too: what it cut off is told by the next start. */
  markRunEnded(runId: string, status: RunStatus, error?: string): void {
    // One that goes on after a restart may end before it is taken up. That it was cut off, its record says already.
    const isOpen = (run: RoutineRun) => run.status === 'running' || (run.error === RESTARTED && error !== INTERRUPTED)
    const isMeant = (run: RoutineRun) => run.id === runId && isOpen(run)
    const routine = this.deps.store.list().find(({ runs }) => runs.some(isMeant))
    if (routine && this.isStarted !== false) this.closeRun(routine.id, runId, status, error)
  }

  /** The clock may be set meanwhile, so it looks from time to time. Without a run to come it rests. */
  private arm() {
    clearTimeout(this.timer)
    const { store, enabled } = this.deps
    if (!this.isStarted || !enabled()) return
    const due = store.list().flatMap((routine) => (routine.enabled && routine.nextRunAt) || [])
    if (due.length === 0) return
    const wait = Math.min(...due) - Date.now()
    const ms = wait < 0 ? RETRY_MS : clamp(wait, SHORTEST_WAIT_MS, LONGEST_WAIT_MS)
    this.timer = setTimeout(() => this.poke(), ms).unref()
  }

  /** Starting one routine takes a while, in which the user may turn off the rest, or quit. */
  private mayStart(): boolean {
    return this.isStarted === true && this.deps.enabled()
  }

  private async attend(id: string, now: number) {
    const { store } = this.deps
    const routine = store.get(id)
    if (!routine?.enabled || !this.mayStart()) return
    const due = dueTime(routine, now)
    const nextRunAt = nextRun(routine.schedule, now)
    // In one write with the run's record: a crash after it must neither repeat the run nor hide it.
    const next: RoutineProgress = { nextRunAt }
    if (due === undefined || due > now) {
      const isWrong = due === undefined || wasAhead(routine, now)
      const right = isWrong && nextRunAt && nextRunAt < (due ?? Infinity) ? nextRunAt : due
      if (right !== routine.nextRunAt) store.patch(id, { nextRunAt: right })
      return
    }
    const closed = { id: stamp(now), endedAt: now }
    if (now - due > MISS_WINDOW_MS) {
      const why = this.wasOff ? 'рутины были выключены' : 'приложение было закрыто или компьютер спал'
      const error = due === routine.nextRunAt ? why : 'изменился часовой пояс'
      this.record(id, { ...closed, startedAt: due, status: 'missed', error }, next)
      // Who had turned routines off himself needs no call for each of them.
      if (!this.wasOff) this.callUser(routine, error, nextRunAt)
      return
    }
    if (this.isBusy(id)) {
      const error = 'прошлый прогон ещё идёт'
      return this.record(id, { ...closed, startedAt: now, status: 'skipped', error }, next)
    }
    // The last try is refused, so that the user hears of it.
    const isLastTry = now - due >= MISS_WINDOW_MS - 2 * LONGEST_WAIT_MS
    // Another chat may end any moment.
    if (!isLastTry && !this.deps.hasPlace()) return
    if (!isLastTry && now - this.awakeSince < NETWORK_WAIT_MS) {
      const present = store.get(id)
      const isServed = await this.deps.isServed(routine)
      // The user may have changed or started it meanwhile.
      if (!isServed || store.get(id) !== present || !this.mayStart()) return
    }
    await settledWithin(this.launch(routine, now, next, TOO_MANY), LAUNCH_WAIT_MS)
  }

  /** A chat that a restart has cut off goes on after an update, or when the user wants it to, and its run with it. */
  private takeUpRuns(id: string) {
    for (const run of this.runsOf(id)) {
      if (run.error !== RESTARTED || !run.chatId || !this.deps.isRunActive(run)) continue
      this.changeRun(id, run.id, { status: 'running', error: undefined })
    }
  }

  /** Closes runs that were broken off without an end of their turn. */
  private isBusy(id: string): boolean {
    const running = this.runsOf(id).filter(({ status }) => status === 'running')
    const active = running.filter(this.deps.isRunActive)
    for (const run of running) if (!active.includes(run)) this.closeRun(id, run.id, 'error', 'прогон прерван')
    return active.length > 0
  }

  /** A refusal that contains `skipped` counts as a run that was left out. */
  private async launch(routine: Routine, now: number, progress: RoutineProgress, skipped?: string) {
    const { id } = routine
    const { store, run } = this.deps
    const runId = `${stamp(now)}-${randomLetters()}`
    // Who starts it himself hears how it ends.
    const knownFailure = skipped && this.lastFailure(id, now)
    this.record(id, { id: runId, startedAt: now, status: 'running' }, { ...progress, lastRunAt: now })
    try {
      await store.flush()
      const present = store.get(id)
      if (!present) throw new Error('рутина не найдена')
      const { chatId } = await run(present, runId, knownFailure)
      // The chat's turn may have ended already, so only the id is added.
      this.changeRun(id, runId, { chatId })
      return { chatId }
    } catch (error) {
      const reason = userMessage(error)
      this.closeRun(id, runId, skipped && reason.includes(skipped) ? 'skipped' : 'error', reason)
      // By the schedule it is refused behind his back.
      if (skipped && this.isStarted) this.callUser(routine, reason, progress.nextRunAt)
      throw error
    }
  }

  private lastFailure(id: string, now: number): string | undefined {
    const last = this.runsOf(id).find(({ chatId }) => chatId)
    return last?.status === 'error' && now - last.startedAt < KNOWN_MS ? last.error : undefined
  }

  private callUser(routine: Routine, reason: string, nextRunAt: number | undefined) {
    if (!nextRunAt || nextRunAt - Date.now() > SOON_MS) this.deps.missed(routine, reason)
  }

  private runsOf(id: string): RoutineRun[] {
    return this.deps.store.get(id)?.runs ?? []
  }

  private record(id: string, run: RoutineRun, progress: RoutineProgress) {
    this.deps.store.patch(id, { ...progress, runs: [run, ...this.runsOf(id)] })
  }

  private changeRun(id: string, runId: string, change: Partial<RoutineRun>) {
    const runs = this.runsOf(id).map((run) => (run.id === runId ? { ...run, ...change } : run))
    this.deps.store.patch(id, { runs })
  }

  private closeRun(id: string, runId: string, status: RunStatus, error?: string) {
    this.changeRun(id, runId, { status, endedAt: Date.now(), error: error ? shortError(error) : undefined })
  }
}
