import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { Clock } from '#main/base/timing'
import type { PaneLink } from '#main/programs/conversations'
import { limitAutoResumed, limitNoticeOf } from '#main/programs/harness'
import { isSameReset } from '#main/programs/limits'
import { userMessage } from '#shared/platform'
import { programCan } from '#shared/programs/harness'
import type {
  FallbackCandidate,
  LimitCandidateSpec,
  LimitContinueResult,
  LimitedProgram,
  LimitFallbackOffer,
  LimitHandoffResult,
  LimitNotice,
  LimitWaitResult,
  ProviderAvailability,
  Refusal,
} from '#shared/programs/limits'
import type { CalledOff } from '../waits/limit-waits.ts'
import { mergeLimit, runnable } from './limit.ts'
import { type Plan, planOffer } from './plan.ts'

export interface FallbackPolicy {
  mode: 'ask' | 'auto' | 'off'
  /** A reset that is no further away is waited for. */
  waitThresholdMs: number
  autoResumeAfterReset: boolean
}

export interface LimitFallbackDeps {
  clock: Clock
  policy(): FallbackPolicy
  pane(paneId: string): PaneLink | undefined
  /** The notice on the pane's screen is an old one: that limit was reset since, or the pane has left it behind. */
  isOver(pane: PaneLink, notice: LimitNotice): Promise<boolean>
  candidates(pane: PaneLink, limit: LimitNotice): LimitCandidateSpec[]
  check(candidate: LimitCandidateSpec, paneId: string, limit: LimitNotice): Promise<ProviderAvailability>
  handoff(paneId: string, candidate: LimitCandidateSpec, limit: LimitNotice): Promise<LimitHandoffResult>
  /** The user has typed something in the pane that its program would take along when it ends. */
  hasDraft(paneId: string): boolean
  /** The name of what the pane's agent has left computing, such as a training: it would end with the pane's program. */
  computing(paneId: string): Promise<string | undefined>
  /** Answers when the pane will go on; nothing for a program that cannot wait. */
  arm(pane: PaneLink, limit: LimitNotice & { resetsAt: number }, byUser: boolean): number | undefined
  disarm(paneId: string): void
  /** Has the pane's program not wait for the reset either; answers what the user has to do for that, if anything. */
  stopOwnWait(paneId: string): string | undefined
  /** The pane's armed wait: when it fires, the reset that it is for, and whether the user asked for it. */
  armed(paneId: string): { fireAt: number; resetsAt: number; byUser?: true } | undefined
  /** Outlives the offer, the pane's program and the application. */
  callOff(limit: CalledOff): void
  calledOff(paneId: string): CalledOff | undefined
  changed(offers: LimitFallbackOffer[]): void
  notify(offer: LimitFallbackOffer): void
  /** The conversation has moved by itself, but the pane's old program still runs. */
  stranded(paneId: string): void
  /** The conversation was to move by itself, and could not. */
  failed(offer: LimitFallbackOffer): void
}

/** One limit of one pane, from its first notice on. */
interface Episode {
  /** what the pane ran when it was last looked at */
  source: PaneLink
  key?: string
  /** The limit was lifted, or the user took over. */
  closed: boolean
  /** The closed limit's notice has left the screen, so that another one is new. */
  gone: boolean
  /** since when the screen of an open episode shows no notice */
  absentAt?: number
}

interface OpenOffer {
  offer: LimitFallbackOffer
  specs: ReadonlyMap<string, LimitCandidateSpec>
  /** until the conversation moves by itself, or until the places or the agent's job are looked at again */
  countdown?: { cancel(): void }
  check?: Promise<void>
  /** how often no place was free */
  looks?: number
  /** The user cancelled the wait. */
  declined?: boolean
}

const COUNTDOWN_MS = 15_000
const CHECK_FRESH_MS = 120_000
/** The computer may have been busy, or without a network. Each further look waits twice as long. */
const UNKNOWN_MS = 60_000
/** Between two looks at a job that would end with the pane's program. */
const JOB_MS = 120_000
/** Timers stand still while the machine sleeps. */
const MAX_TIMER_MS = 600_000
/** Vendors take a moment to reset a limit. */
const RESET_SLACK_MS = 60_000
/** A notice that is gone for less was only being drawn anew. */
const REDRAW_MS = 30_000

const UNSENT = 'В строке ввода панели остался неотправленный текст.'

const refused = (error: string): Refusal => ({ ok: false, error })

/** The same process in the same session, which may have become known only now. */
const isSame = (before: PaneLink, now: PaneLink): boolean =>
  before.provider === now.provider &&
  (before.sessionId ? before.sessionId === now.sessionId && before.spawnAt === now.spawnAt : true)

const candidateOf = ({ kind, provider, accountId, label }: LimitCandidateSpec): FallbackCandidate => ({
  id: `${provider}:${accountId ?? 'default'}${kind === 'model' ? ':model' : ''}`,
  kind,
  provider,
  ...(accountId && { accountId }),
  label,
  status: 'checking',
})

function judge(candidate: FallbackCandidate, availability?: ProviderAvailability): void {
  candidate.availability = availability
  candidate.status = availability && runnable(availability) ? 'ready' : 'blocked'
}

/** Offers panes at a usage limit a way to go on, and takes it by itself where the user wants that. */
export class LimitFallbackService {
  private readonly episodes = new Map<string, Episode>()
  private readonly offers = new Map<string, OpenOffer>()
  private readonly switching = new Set<string>()
  /** By pane: the notice on its screen that may be of another day, or is. */
  private readonly doubted = new Map<string, LimitNotice>()

  constructor(private readonly deps: LimitFallbackDeps) {}

  list(): LimitFallbackOffer[] {
    return [...this.offers.values()].map(({ offer }) => offer)
  }

  /** The pane's program printed this screen. */
  observe(paneId: string, screen: string): void {
    const pane = this.deps.pane(paneId)
    if (!pane || !programCan(pane.provider, 'limits')) return
    const episode = this.episodeOf(paneId, pane)
    const now = this.deps.clock.now()
    const notice = limitNoticeOf(pane.provider, screen, now)
    if (!notice) this.doubted.delete(paneId)
    if (episode?.closed) {
      if (!notice) episode.gone = true
      else if (episode.gone) void this.begin(pane, notice)
      return
    }
    // A notice that still counts stands below that line: the limit was hit again.
    if (episode && !notice && pane.provider === 'claude' && limitAutoResumed(screen)) {
      this.resumed(paneId)
      return
    }
    if (!notice) {
      if (episode) episode.absentAt ??= now
      return
    }
    if (!episode || (episode.absentAt !== undefined && now - episode.absentAt >= REDRAW_MS)) {
      void this.begin(pane, notice)
      return
    }
    episode.absentAt = undefined
    this.report(paneId, notice)
  }

  /** A conversation that is opened again shows its old limit, whose time of day seems to be today's. */
  private async begin(pane: PaneLink, notice: LimitNotice): Promise<void> {
    const { paneId } = pane
    if (this.doubted.has(paneId) || this.deps.policy().mode === 'off') return
    this.doubted.set(paneId, notice)
    if ((await this.deps.isOver(pane, notice)) || this.doubted.get(paneId) !== notice) return
    this.doubted.delete(paneId)
    if (!this.episodes.get(paneId)?.closed) this.episodes.delete(paneId)
    this.report(paneId, notice)
  }

  report(paneId: string, notice: LimitNotice): void {
    this.doubted.delete(paneId)
    const pane = this.deps.pane(paneId)
    const { mode } = this.deps.policy()
    if (!pane || !programCan(pane.provider, 'limitOffers') || mode === 'off') return
    const episode = this.episodeOf(paneId, pane)
    if (this.switching.has(paneId)) return
    const sameKey = notice.key !== undefined && notice.key === episode?.key
    const otherKey = notice.key !== undefined && episode?.key !== undefined && !sameKey
    if (episode && !episode.closed && !otherKey) {
      episode.key ??= notice.key
      this.learn(paneId, notice)
      return
    }
    const stillShown = notice.source === 'screen' && !episode?.gone
    if (episode?.closed && (sameKey || stillShown)) return

    const { key, ...limit } = notice
    this.episodes.set(paneId, { source: { ...pane }, key, closed: false, gone: false })
    this.offer(paneId, pane.provider, limit, mode, this.deps.candidates(pane, notice))
  }

  /** The pane goes on: its limit is over, or the user works in it. */
  resumed(paneId: string): void {
    this.doubted.delete(paneId)
    this.close(paneId)
    const { offer } = this.offers.get(paneId) ?? {}
    if (offer?.status === 'switching') offer.waitAt = undefined
    else this.remove(paneId)
  }

  /** The pane's program ended, or it runs another conversation now. */
  forget(paneId: string): void {
    this.deps.disarm(paneId)
    this.interrupted(paneId)
  }

  /** The pane's program was lost. It will be started again, so the pane's wait stays. */
  interrupted(paneId: string): void {
    this.doubted.delete(paneId)
    this.episodes.delete(paneId)
    this.remove(paneId)
  }

  /**
   * The user has changed the settings. They hold also for panes that stand at their limit already, except for what he has
   * called off there. `isOtherMode`: he has chosen anew whether conversations move by themselves.
   */
  policyChanged(isOtherMode: boolean): void {
    const { mode } = this.deps.policy()
    for (const [paneId, open] of this.offers) {
      const { offer } = open
      this.stopCountdown(open)
      if (isOtherMode) offer.mode = mode === 'auto' ? 'auto' : 'ask'
      if (mode !== 'off') void this.refresh(paneId, offer.id)
    }
    this.tell()
  }

  /** The pane's wait ended and the pane did not go on. */
  waitLost(paneId: string): void {
    this.showWait(paneId, undefined)
  }

  /**
   * The pane's program waits for the reset by itself, and that wait is about to end with it: ours takes its place. The offer may
   * have been closed; `shown` is the notice on the screen.
   */
  keepWait(paneId: string, shown: LimitNotice | undefined): void {
    const pane = this.deps.pane(paneId)
    const { mode, autoResumeAfterReset } = this.deps.policy()
    const { offer, declined = this.calledOff(paneId)?.declined } = this.offers.get(paneId) ?? {}
    const limit = offer?.limit.resetsAt ? offer.limit : shown
    const isWanted = mode !== 'off' && autoResumeAfterReset && !declined && !this.deps.armed(paneId)
    if (!isWanted || !pane || !limit?.resetsAt) return
    const at = this.deps.arm(pane, { ...limit, resetsAt: limit.resetsAt }, false)
    if (!offer) return
    offer.waitAt = at
    this.tell()
  }

  /** The pane could not go on yet, and is tried again at this time. */
  waitPostponed(paneId: string, fireAt: number): void {
    this.showWait(paneId, fireAt)
  }

  /** Checks all places anew; answers when that is done. */
  async refresh(paneId: string, id: string): Promise<void> {
    const open = this.current(paneId, id)
    if (!open || open.offer.status === 'switching') return
    open.check ??= this.checkAll(paneId, open).finally(() => {
      open.check = undefined
    })
    await open.check
  }

  /** The pane's wait stays: the offer has said when the pane goes on, and calls that off by a button of its own. */
  dismiss(paneId: string, id: string): void {
    const open = this.shown(paneId, id)
    if (!open || open.offer.status === 'switching') return
    if (open.offer.autoAt !== undefined) this.remember(open)
    this.remove(paneId)
  }

  cancelAuto(paneId: string, id: string): void {
    const open = this.shown(paneId, id)
    if (!open) return
    this.remember(open)
    this.leaveToUser(open)
  }

  cancelWait(paneId: string, id: string): void {
    const open = this.shown(paneId, id)
    if (open?.offer.waitAt === undefined) return
    this.stopCountdown(open)
    Object.assign(open.offer, { mode: 'ask', error: this.deps.stopOwnWait(paneId) })
    this.declineWait(paneId)
  }

  /**
   * The pane is not to go on after the reset, also when its offer was closed or has not been planned yet. That it moves by
   * itself was promised apart from that.
   */
  declineWait(paneId: string): void {
    this.deps.disarm(paneId)
    const open = this.offers.get(paneId)
    if (!open) return
    open.offer.waitAt = undefined
    open.declined = true
    // What is remembered calls off the move too.
    if (open.offer.mode === 'ask') this.remember(open)
    this.tell()
  }

  wait(paneId: string, id: string): LimitWaitResult {
    const open = this.current(paneId, id)
    if (!open) return refused('Предложение уже закрыто.')
    const { offer } = open
    const { resetsAt } = offer.limit
    if (resetsAt === undefined) return refused('Время сброса лимита неизвестно.')
    this.stopCountdown(open)
    open.declined = false
    this.remember(open)
    Object.assign(offer, { mode: 'ask', error: undefined })
    const at = this.arm(offer, resetsAt, true)
    this.tell()
    return at === undefined ? refused('Не удалось поставить ожидание.') : { ok: true, at }
  }

  /** Has the conversation go on at a candidate; without one at the offer's choice. */
  async continue(paneId: string, id: string, candidateId?: string, auto = false): Promise<LimitContinueResult> {
    if (this.switching.has(paneId)) return refused('Переключение уже выполняется.')
    this.switching.add(paneId)
    try {
      return await this.move(paneId, id, candidateId, auto)
    } finally {
      this.switching.delete(paneId)
    }
  }

  private async move(
    paneId: string,
    id: string,
    candidateId: string | undefined,
    auto: boolean,
  ): Promise<LimitContinueResult> {
    const open = this.current(paneId, id)
    if (!open) return refused('Панель уже изменилась. Это предложение устарело.')
    await open.check
    if (this.current(paneId, id) !== open) return refused('Предложение уже закрыто.')
    const { offer, specs } = open
    const wait = this.deps.armed(paneId)
    const wanted = candidateId ?? offer.choice
    const candidate = offer.candidates.find((known) => known.id === wanted)
    const spec = candidate && specs.get(candidate.id)
    if (!spec) return refused('Нечем продолжить: подходящего аккаунта нет.')

    this.stopCountdown(open)
    Object.assign(offer, { status: 'switching', choice: candidate.id, to: candidate.provider, error: undefined })
    this.tell()
    try {
      const availability = await this.fresh(paneId, candidate, spec, offer.limit)
      if (this.current(paneId, id) !== open) return refused('Панель изменилась во время проверки.')
      judge(candidate, availability)
      offer.availability = availability
      if (auto ? availability.status !== 'available' : !runnable(availability)) {
        offer.status = 'blocked'
        this.plan(open)
        return refused(availability.message)
      }
      this.deps.disarm(paneId)
      offer.waitAt = undefined
      const result = await this.deps.handoff(paneId, spec, offer.limit)
      this.close(paneId)
      if (this.offers.get(paneId) === open) this.remove(paneId)
      return result
    } catch (error) {
      const reason = userMessage(error) || 'Не удалось продолжить беседу.'
      if (this.offers.get(paneId) === open) {
        Object.assign(offer, { status: 'blocked', error: reason, mode: 'ask' })
        // Nobody may be there to choose another way.
        if (!this.episodes.get(paneId)?.closed) {
          if (wait?.byUser) this.arm(offer, wait.resetsAt, true)
          else if (wait || auto) this.waitByItself(open, wait?.resetsAt ?? offer.limit.resetsAt)
        }
        this.tell()
      }
      return refused(reason)
    }
  }

  private async fresh(
    paneId: string,
    { availability }: FallbackCandidate,
    spec: LimitCandidateSpec,
    limit: LimitNotice,
  ) {
    const now = this.deps.clock.now()
    const holds = availability && runnable(availability) && now - availability.checkedAt <= CHECK_FRESH_MS
    return holds ? availability : this.deps.check(spec, paneId, limit)
  }

  private offer(
    paneId: string,
    from: LimitedProgram,
    limit: LimitNotice,
    mode: 'ask' | 'auto',
    found: readonly LimitCandidateSpec[],
  ): void {
    const candidates = found.map(candidateOf)
    const wait = this.deps.armed(paneId)
    const { resetsAt = wait?.resetsAt ?? 0 } = limit
    // Seen again after a restart: the wait of the last run still holds, and nothing else happens by itself.
    const waits = wait !== undefined && isSameReset(wait.resetsAt, resetsAt)
    const offer: LimitFallbackOffer = {
      id: randomUUID(),
      paneId,
      from,
      to: candidates[0]?.provider ?? (from === 'claude' ? 'codex' : 'claude'),
      detectedAt: this.deps.clock.now(),
      status: 'checking',
      limit,
      candidates,
      mode: waits ? 'ask' : mode,
      waitAt: waits ? wait.fireAt : undefined,
    }
    this.stopCountdown(this.offers.get(paneId))
    const specs = new Map(candidates.map(({ id }, at) => [id, found[at] as LimitCandidateSpec]))
    this.offers.set(paneId, { offer, specs })
    this.tell()
    this.deps.notify(offer)
    void this.refresh(paneId, offer.id)
  }

  /** Another notice of the limit that the pane's offer is for. */
  private learn(paneId: string, { key: _key, ...notice }: LimitNotice): void {
    const open = this.offers.get(paneId)
    if (!open || open.offer.status === 'switching') return
    const limit = mergeLimit(open.offer.limit, notice)
    if (isDeepStrictEqual(limit, open.offer.limit)) return
    open.offer.limit = limit
    // The check that runs ends with a plan.
    if (open.check) this.tell()
    else this.plan(open)
  }

  private async checkAll(paneId: string, open: OpenOffer): Promise<void> {
    const { offer, specs } = open
    Object.assign(offer, { status: 'checking', error: undefined })
    for (const candidate of offer.candidates) candidate.status = 'checking'
    this.tell()
    await Promise.all(
      offer.candidates.map(async (candidate) => {
        const spec = specs.get(candidate.id)
        judge(candidate, spec && (await this.deps.check(spec, paneId, offer.limit).catch(() => undefined)))
      }),
    )
    if (this.current(paneId, offer.id) !== open) return
    const unknown = offer.candidates.every(({ availability }) => !availability)
    if (unknown && offer.limit.resetsAt === undefined) offer.error = 'Не удалось проверить доступ. Повторите проверку.'
    this.plan(open)
  }

  private plan(open: OpenOffer): void {
    const { offer } = open
    const { clock, policy } = this.deps
    this.recall(open)
    const plan = planOffer(offer, clock.now(), policy().waitThresholdMs)
    const { candidates } = offer
    const shown =
      candidates.find(({ id }) => id === plan.choice) ??
      candidates.find(({ availability }) => availability) ??
      candidates[0]
    this.stopCountdown(open)
    offer.choice = plan.choice
    offer.status = plan.choice ? 'ready' : 'blocked'
    if (shown) Object.assign(offer, { to: shown.provider, availability: shown.availability })
    // A text that only looks like a limit must not move or type anything.
    if (offer.limit.source !== 'screen') this.act(open, plan)
    this.tell()
  }

  private act(open: OpenOffer, { choice, verified, resetsAt }: Plan): void {
    const { offer } = open
    const { clock } = this.deps
    const waits = choice === 'wait' || (offer.mode === 'auto' && !verified)
    if (waits) {
      this.waitByItself(open, resetsAt)
      if (offer.mode === 'auto') this.lookAgain(open, resetsAt)
      return
    }
    if (offer.mode !== 'auto' || choice !== verified?.id || verified?.availability?.status !== 'available') return
    const at = clock.now() + COUNTDOWN_MS
    offer.autoAt = at
    open.countdown = clock.after(COUNTDOWN_MS, async () => {
      const { paneId, id } = offer
      const job = await this.deps.computing(paneId)
      if (offer.autoAt !== at) return // called off meanwhile
      if (this.deps.hasDraft(paneId)) return this.stay(open)
      if (job) return this.holdUp(open, job)
      const result = await this.continue(paneId, id, choice, true)
      if (result.ok && !result.restarted) this.deps.stranded(paneId)
      // Who has gone on there by then has nothing to decide.
      const isOver = this.episodes.get(paneId)?.closed
      if (!result.ok && !isOver && this.shown(paneId, id)?.offer.error) this.deps.failed(offer)
    })
  }

  /** The user has been told that the conversation would move by itself, and what he writes in its pane keeps it there. */
  private stay(open: OpenOffer): void {
    const { offer } = open
    offer.error = UNSENT
    this.waitByItself(open, offer.limit.resetsAt)
    this.leaveToUser(open)
    this.deps.failed(offer)
  }

  /** A build is over in minutes, and the limit perhaps in days: the conversation moves as soon as nothing is lost by that. */
  private holdUp(open: OpenOffer, job: string): void {
    const { offer } = open
    this.stopCountdown(open)
    this.waitByItself(open, offer.limit.resetsAt)
    const when = offer.waitAt ? 'Закончится до сброса лимита —' : 'Когда закончится,'
    offer.error = `В панели ещё выполняется ${job}, и переход это оборвёт. ${when} перейду сам.`
    this.awaitEnd(open)
    this.tell()
    this.deps.failed(offer)
  }

  private awaitEnd(open: OpenOffer): void {
    const { paneId, id } = open.offer
    const look = this.deps.clock.after(JOB_MS, async () => {
      const job = await this.deps.computing(paneId)
      if (open.countdown !== look) return // called off meanwhile
      if (job) this.awaitEnd(open)
      else void this.refresh(paneId, id)
    })
    open.countdown = look
  }

  private leaveToUser(open: OpenOffer): void {
    this.stopCountdown(open)
    open.offer.mode = 'ask'
    this.tell()
  }

  /** Codex's session file tells of the same limit again, at every start and whenever its notice comes back. */
  private remember(open: OpenOffer): void {
    this.recall(open)
    const { paneId } = open.offer
    const key = this.episodes.get(paneId)?.key
    if (key) this.deps.callOff({ paneId, key, declined: open.declined ?? false })
  }

  /** What the user has called off at the pane's present limit. */
  private calledOff(paneId: string): CalledOff | undefined {
    const known = this.deps.calledOff(paneId)
    return known?.key === this.episodes.get(paneId)?.key ? known : undefined
  }

  private recall(open: OpenOffer): void {
    const known = this.calledOff(open.offer.paneId)
    if (!known) return
    open.offer.mode = 'ask'
    open.declined ??= known.declined
  }

  private waitByItself({ offer, declined }: OpenOffer, resetsAt: number | undefined): void {
    const { mode, autoResumeAfterReset } = this.deps.policy()
    const wanted = resetsAt !== undefined && mode !== 'off' && autoResumeAfterReset && !declined
    if (wanted && offer.waitAt === undefined) this.arm(offer, resetsAt, false)
  }

  /** Another place may be free long before the pane's own limit is over, and a check that failed says nothing. */
  private lookAgain(open: OpenOffer, resetsAt = Number.POSITIVE_INFINITY): void {
    const { clock } = this.deps
    const { paneId, id, candidates } = open.offer
    const now = clock.now()
    open.looks = (open.looks ?? 0) + 1
    const unknown = now + UNKNOWN_MS * 2 ** open.looks
    const times = candidates.flatMap(({ availability }) => {
      if (!availability || availability.status === 'unknown') return unknown
      const { status, retryAt = 0 } = availability
      if (status !== 'exhausted') return []
      // Right after a reset the figures may still be those from before.
      return retryAt > now ? retryAt + RESET_SLACK_MS : unknown
    })
    const at = Math.min(...times)
    if (at >= resetsAt || at === Number.POSITIVE_INFINITY) return
    const wait = () => {
      const left = at - clock.now()
      open.countdown = clock.after(Math.min(Math.max(left, 0), MAX_TIMER_MS), () =>
        clock.now() < at ? wait() : void this.refresh(paneId, id),
      )
    }
    wait()
  }

  private arm(offer: LimitFallbackOffer, resetsAt: number, byUser: boolean): number | undefined {
    const pane = this.deps.pane(offer.paneId)
    const at = pane && this.deps.arm(pane, { ...offer.limit, resetsAt }, byUser)
    if (at !== undefined) offer.waitAt = at
    return at
  }

  private showWait(paneId: string, waitAt: number | undefined): void {
    const { offer } = this.offers.get(paneId) ?? {}
    if (offer?.waitAt === undefined) return
    offer.waitAt = waitAt
    this.tell()
  }

  private stopCountdown(open: OpenOffer | undefined): void {
    if (!open) return
    open.countdown?.cancel()
    open.countdown = undefined
    open.offer.autoAt = undefined
  }

  /** The pane's episode, while the pane still runs what it belongs to. */
  private episodeOf(paneId: string, pane: PaneLink): Episode | undefined {
    const episode = this.episodes.get(paneId)
    if (episode && !isSame(episode.source, pane)) {
      // A pane that has slept is started anew for its wait.
      if (episode.source.sessionId === pane.sessionId) this.interrupted(paneId)
      else this.forget(paneId)
      return undefined
    }
    if (episode) episode.source = { ...pane }
    return episode
  }

  /** The pane's offer, when it is this one. */
  private shown(paneId: string, id: string): OpenOffer | undefined {
    const open = this.offers.get(paneId)
    return open?.offer.id === id ? open : undefined
  }

  /** As `shown`, while the pane still runs what the offer was made for. */
  private current(paneId: string, id: string): OpenOffer | undefined {
    const open = this.shown(paneId, id)
    const pane = open && this.deps.pane(paneId)
    if (pane && this.episodeOf(paneId, pane)) return open
    if (pane) this.interrupted(paneId)
    else if (open) this.forget(paneId)
    return undefined
  }

  private close(paneId: string): void {
    const episode = this.episodes.get(paneId)
    if (episode) Object.assign(episode, { closed: true, gone: false, absentAt: undefined })
  }

  private remove(paneId: string): void {
    const open = this.offers.get(paneId)
    if (!open) return
    this.stopCountdown(open)
    this.offers.delete(paneId)
    this.tell()
  }

  private tell(): void {
    this.deps.changed(this.list())
  }
}
