import type { Clock } from '#main/base/timing'
import { RESUME_TEXT } from '#shared/programs/harness'
import { type NetFailureKind, netFailureKind } from '../screens/net-failure.ts'

const PROBE_MS = 3000
/** The online check may be wrong: after this time the turn is continued regardless. */
const BLIND_AFTER_MS = 120_000
/** The same in a long outage, where each vain try leaves its words in the conversation. */
const BLIND_AGAIN_MS = 60 * 60_000
/** Most VPNs connect anew by themselves within this time. Any other waits for the human. */
const VPN_BACK_MS = 120_000
const MAX_MID_STREAM = 5
/** There every broken answer has cost money. */
const ROUTER_MAX_MID_STREAM = 2
const MAX_UNREACHABLE = 10
const UNREACHABLE_WINDOW_MS = 30 * 60_000
const MAX_SERIES = 10
/** A prompt reported within this time after our continue is taken to be that continue. */
const OWN_ECHO_MS = 15_000

const SETTLE_MS = 1500
/** The delays before the first, second … continue of a series; the last one repeats. */
const BACKOFF_MS = [SETTLE_MS, SETTLE_MS, SETTLE_MS, 30_000, 120_000, 120_000, 600_000]

const UNREACHABLE_STOP = `Связи с API нет уже ${MAX_UNREACHABLE} раз подряд - автопродолжение остановлено. Проверьте сеть или прокси и напишите «${RESUME_TEXT}».`
const NO_CONNECTION = 'Связи с API всё ещё нет. Агент продолжит сам, когда она вернётся. Проверьте сеть или прокси.'
const NO_VPN = 'Защита сети: нужен VPN, а он не подключён. Агент продолжит сам, когда VPN появится.'
const brokenStop = (what: string, times: number) =>
  `${what} ${times} раз подряд - автопродолжение остановлено. Напишите «${RESUME_TEXT}», когда связь выровняется.`

export interface AutoContinueDeps {
  enabled(): boolean
  /** The pane's process runs, and its program is one whose failed turns are continued. */
  alive(paneId: string): boolean
  /** The pane's model service can be reached. `undefined`: nothing answers, but only the program itself can tell. */
  online(paneId: string): Promise<boolean | undefined>
  /** The user demands a VPN, and there is none: a turn would go past it. */
  lacksVpn(): boolean
  /** The pane works through the model router. */
  onRouter(paneId: string): boolean
  /** Where the user has chosen another way or login since the program's start, a new one goes on. True when it does. */
  goOnAnew(paneId: string): Promise<boolean>
  /** Types what has the program go on, and submits it; true when it was delivered. */
  send(paneId: string): Promise<boolean>
  note(paneId: string, text: string): void
  /** Tells the human also where he does not see the pane. The answer ends the call. */
  callHuman(paneId: string, text: string): () => void
  clock: Clock
}

/** The continue is given up: the human goes on himself, or it could not be typed. */
type Abandon = (undelivered: boolean) => void

/** One failure that waits for its continue. */
interface Episode {
  startedAt: number
  /** since when it waits for the user's VPN */
  lacksVpnSince?: number
  abandon?: Abandon
  timer?: { cancel(): void }
}

interface PaneSeries {
  pending?: Episode
  /** answers in a row that broke in the middle */
  midStream: number
  unreachable: number[]
  /** accepted failures without a normal end or a prompt of the human between them */
  attempts: number
  /** when the continue was last typed */
  sentAt?: number
  /** The last continue was typed although the service seemed away. */
  sentBlind?: boolean
  /** So many of these have failed that the next one waits for the connection, or for an hour. */
  awaitsConnection?: boolean
  /** what the human is called for */
  call?: { text: string; end(): void }
}

/** Goes on with turns that broke off because of the network, until trying again no longer helps. */
export class AutoContinue {
  private readonly panes = new Map<string, PaneSeries>()

  constructor(private readonly deps: AutoContinueDeps) {}

  /**
   * A turn failed. True when it will be continued: the pane then counts as working. `abandon` is called when that
   * comes to nothing after all.
   */
  failure(
    paneId: string,
    text: string,
    kind: NetFailureKind | undefined = netFailureKind(text),
    abandon?: Abandon,
  ): boolean {
    const { deps } = this
    if (!kind || !deps.enabled() || !deps.alive(paneId)) return false
    const series = this.seriesOf(paneId)
    series.pending?.timer?.cancel()
    series.pending = undefined
    // An answer that broke off had begun: the service was reached.
    if (kind === 'mid-stream') connectionIsBack(series)
    // While it waits for the connection, nothing is counted, and the human stays called.
    if (!series.awaitsConnection) {
      endCall(series)
      const reason = this.stopReason(paneId, series, kind)
      // An outage may last all night. That trying did not help during it tells nothing about the time after it.
      series.awaitsConnection = reason !== undefined && kind === 'unreachable' && series.sentBlind
      if (reason && !series.awaitsConnection) {
        deps.note(paneId, reason)
        return false
      }
    }
    const episode: Episode = { startedAt: deps.clock.now(), abandon }
    series.pending = episode
    const wait = BACKOFF_MS[series.attempts - 1] ?? BACKOFF_MS.at(-1)!
    this.plan(paneId, series, episode, series.awaitsConnection ? PROBE_MS : wait)
    return true
  }

  /** The human typed into the pane, and goes on himself. */
  userInput(paneId: string): void {
    const series = this.panes.get(paneId)
    const abandon = series?.pending?.abandon
    if (series) cancelPending(series)
    giveBack(abandon, false)
  }

  /** The user wants no turn continued. Until its next try, in ten minutes perhaps, a pane would pass for one at work. */
  switchOff(): void {
    for (const series of this.panes.values()) {
      const abandon = series.pending?.abandon
      cancelPending(series)
      giveBack(abandon, true)
    }
  }

  /** A prompt was submitted in the pane, ours included. */
  prompted(paneId: string): void {
    const series = this.panes.get(paneId)
    if (!series) return
    const { sentAt } = series
    series.sentAt = undefined
    if (sentAt !== undefined && this.deps.clock.now() - sentAt < OWN_ECHO_MS) return
    cancelPending(series)
    startAfresh(series)
  }

  /** The pane's turn ended normally. */
  completed(paneId: string): void {
    const series = this.panes.get(paneId)
    if (series) startAfresh(series)
  }

  /** The pane's process ended. */
  forget(paneId: string): void {
    const series = this.panes.get(paneId)
    if (series) cancelPending(series)
    this.panes.delete(paneId)
  }

  waiting(paneId: string): boolean {
    return this.panes.get(paneId)?.pending !== undefined
  }

  private seriesOf(paneId: string): PaneSeries {
    const known = this.panes.get(paneId)
    if (known) return known
    const series: PaneSeries = { midStream: 0, unreachable: [], attempts: 0 }
    this.panes.set(paneId, series)
    return series
  }

  /** Why this failure is one too many. */
  private stopReason(paneId: string, series: PaneSeries, kind: NetFailureKind): string | undefined {
    const stop = kind === 'unreachable' ? this.unreachableAgain(series) : this.brokenAgain(paneId, series)
    return stop ?? failedAgain(series)
  }

  private unreachableAgain(series: PaneSeries): string | undefined {
    const now = this.deps.clock.now()
    series.unreachable = [...series.unreachable.filter((at) => now - at < UNREACHABLE_WINDOW_MS), now]
    if (series.unreachable.length <= MAX_UNREACHABLE) return undefined
    series.unreachable = []
    return UNREACHABLE_STOP
  }

  private brokenAgain(paneId: string, series: PaneSeries): string | undefined {
    const limit = this.deps.onRouter(paneId) ? ROUTER_MAX_MID_STREAM : MAX_MID_STREAM
    series.midStream++
    if (series.midStream <= limit) return undefined
    series.midStream = 0
    return brokenStop('Ответ оборвался', limit)
  }

  private plan(paneId: string, series: PaneSeries, episode: Episode, wait: number) {
    episode.timer = this.deps.clock.after(wait, () => void this.tryAgain(paneId, series, episode))
  }

  /** The pane counts as working meanwhile: nobody would look there, and the VPN may wait for its password. */
  private tellOfVpn(paneId: string, series: PaneSeries, episode: Episode) {
    const { note, clock } = this.deps
    if (episode.lacksVpnSince === undefined) note(paneId, NO_VPN)
    episode.lacksVpnSince ??= clock.now()
    if (clock.now() - episode.lacksVpnSince >= VPN_BACK_MS) this.callFor(paneId, series, NO_VPN)
  }

  private tellOfOutage(paneId: string, series: PaneSeries) {
    if (series.call?.text !== NO_CONNECTION) this.deps.note(paneId, NO_CONNECTION)
    this.callFor(paneId, series, NO_CONNECTION)
  }

  private callFor(paneId: string, series: PaneSeries, text: string) {
    if (series.call?.text === text) return
    endCall(series)
    series.call = { text, end: this.deps.callHuman(paneId, text) }
  }

  /** After every pause something newer may have taken the episode's place. */
  private async tryAgain(paneId: string, series: PaneSeries, episode: Episode) {
    const { deps } = this
    const current = () => series.pending === episode
    if (!current()) return
    if (!deps.alive(paneId)) return this.forget(paneId)
    const online = await deps.online(paneId).catch(() => false)
    if (!current()) return
    if (deps.lacksVpn()) {
      this.tellOfVpn(paneId, series, episode)
      // That there is no VPN is certain, unlike the online check: only with one does its time begin.
      episode.startedAt = deps.clock.now()
      return this.plan(paneId, series, episode, PROBE_MS)
    }
    if (online) connectionIsBack(series)
    if (series.awaitsConnection) this.tellOfOutage(paneId, series)
    else endCall(series)
    const patience = series.awaitsConnection ? BLIND_AGAIN_MS : online === undefined ? 0 : BLIND_AFTER_MS
    if (!online && deps.clock.now() - episode.startedAt < patience) {
      return this.plan(paneId, series, episode, PROBE_MS)
    }
    // The service was reached by the way that is chosen now. A program of before would try the old one again.
    const goesOnAnew = online !== false && (await deps.goOnAnew(paneId).catch(() => false))
    if (!current()) return
    series.pending = undefined
    if (goesOnAnew) endCall(series)
    if (goesOnAnew || !deps.alive(paneId)) return
    const giveUp = () => {
      endCall(series)
      giveBack(episode.abandon, true)
    }
    // Switched off since then.
    if (!deps.enabled()) return giveUp()
    series.sentBlind = !online
    series.sentAt = deps.clock.now()
    const sent = await deps.send(paneId).catch(() => false)
    // The report of our own prompt may have come before the end of its delivery.
    const prompted = series.sentAt === undefined
    if (!prompted) series.sentAt = sent ? deps.clock.now() : undefined
    const ended = this.panes.get(paneId) !== series
    if (sent || ended) return
    // The reported prompt was not ours: the human has sent one of his own meanwhile.
    if (prompted) startAfresh(series)
    else giveUp()
  }
}

function failedAgain(series: PaneSeries): string | undefined {
  series.attempts++
  if (series.attempts <= MAX_SERIES) return undefined
  series.attempts = 0
  return brokenStop('Ход обрывается', MAX_SERIES)
}

function endCall(series: PaneSeries) {
  series.call?.end()
  series.call = undefined
}

function cancelPending(series: PaneSeries) {
  series.pending?.timer?.cancel()
  series.pending = undefined
  endCall(series)
}

/** The failures of an outage are not held against the time after it. Answers that broke are: they may have cost money. */
function connectionIsBack(series: PaneSeries) {
  if (!series.sentBlind) return
  endCall(series)
  series.unreachable = []
  series.attempts = 0
  series.sentBlind = false
  series.awaitsConnection = false
}

function startAfresh(series: PaneSeries) {
  connectionIsBack(series)
  series.midStream = 0
  series.unreachable = []
  series.attempts = 0
}

function giveBack(abandon: Abandon | undefined, undelivered: boolean) {
  try {
    abandon?.(undelivered)
  } catch (error) {
    console.error('[auto-continue] отказ от продолжения:', error)
  }
}
