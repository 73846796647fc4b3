import { setImmediate as pause } from 'node:timers/promises'
import type {
  RollingUsage,
  SessionUsage,
  TokenCounts,
  UsageSource,
  UsageSummary,
  UsageTotals,
} from '#shared/online/statistics'
import { DAY_MS, localDay, MINUTE_MS, midnightOf } from '../days.ts'
import type { UsageFileEntry } from './file-cache.ts'
import { costOf, ratesFor } from './prices.ts'
import { correct, type Run, recordAt, type Span } from './runs.ts'
import { projectName, type SessionFile } from './session-files.ts'

const DAYS_WINDOW = 30
const FIVE_HOURS_MS = 5 * 60 * MINUTE_MS
/** For so long keystrokes may have to wait. */
const SLICE_MS = 2

type ParsedFile = SessionFile & UsageFileEntry

const emptyTotals = (): UsageTotals => ({ input: 0, output: 0, cacheCreate: 0, cacheRead: 0, total: 0, costUsd: 0 })

function addTokens(sum: UsageTotals, more: TokenCounts, costUsd: number): UsageTotals {
  sum.input += more.input
  sum.output += more.output
  sum.cacheCreate += more.cacheCreate
  sum.cacheRead += more.cacheRead
  sum.total += more.input + more.output + more.cacheCreate + more.cacheRead
  sum.costUsd += costUsd
  return sum
}

/** What is known of each request of a session, by its key. */
type Requests = Map<string, Span>

/** Each piece has every request once, so only these sessions can have one twice. */
function sessionsInSeveralPieces(files: readonly ParsedFile[]): Map<string, Requests> {
  const firstPiece = new Map<string, readonly Run[]>()
  const several = new Map<string, Requests>()
  for (const piece of files.flatMap(({ pieces }) => pieces)) {
    for (const { sessionId } of piece) {
      if (!firstPiece.has(sessionId)) firstPiece.set(sessionId, piece)
      else if (firstPiece.get(sessionId) !== piece) several.set(sessionId, new Map())
    }
  }
  return several
}

class Sums {
  private readonly midnights: number[]
  private readonly days = Array.from({ length: DAYS_WINDOW }, emptyTotals)
  private readonly bySource = { claude: emptyTotals(), codex: emptyTotals() }
  private readonly sessions = new Map<string, SessionUsage>()
  private readonly rolling: UsageSummary['rolling']
  /** Where a day or a window begins: a run between two of these is added in one step. */
  private readonly bounds: number[]
  private firstToday = Number.POSITIVE_INFINITY

  constructor(private readonly now: number) {
    // One midnight more than there are days: the last one ends today.
    this.midnights = Array.from({ length: DAYS_WINDOW + 1 }, (_, day) => midnightOf(now, day + 1 - DAYS_WINDOW))
    const last = (ms: number): RollingUsage => ({ since: now - ms, totals: emptyTotals(), requests: 0 })
    this.rolling = { fiveHour: last(FIVE_HOURS_MS), sevenDay: last(7 * DAY_MS) }
    this.bounds = [...this.midnights, this.rolling.fiveHour.since, this.rolling.sevenDay.since]
  }

  /** What the run has of the requests in `known` corrects that. The others are noted there. */
  addRun(file: ParsedFile, run: Run, known?: Requests): void {
    const { model, whole } = run
    const { source, mtimeMs } = file
    const session = this.sessionOf(file, run)
    const rates = ratesFor(model)
    if (!known && whole.from > 0 && !this.bounds.some((bound) => whole.from < bound && bound <= whole.to)) {
      this.add(session, source, model, whole, costOf(whole, rates))
      return
    }
    const keys: string[] = known ? JSON.parse(run.keys) : []
    for (let index = 0; index < whole.requests; index++) {
      const key = keys[index] ?? ''
      const record = recordAt(run, index, mtimeMs)
      const before = known?.get(key)
      if (key && !before) known?.set(key, record)
      const span = before ? { ...before, ...correct(before, record), requests: 0 } : record
      this.add(session, source, model, span, costOf(span, rates))
    }
  }

  private sessionOf({ source, key }: ParsedFile, { sessionId: id, cwd }: Run): SessionUsage {
    const known = this.sessions.get(id)
    if (known) return known
    const project = projectName(key, cwd)
    const session = { id, source, project, requests: 0, firstAt: 0, lastAt: 0, totals: emptyTotals() }
    this.sessions.set(id, session)
    return session
  }

  /** No bound lies within the span. */
  private add(session: SessionUsage, source: UsageSource, model: string | undefined, span: Span, cost: number): void {
    const { from, to, requests } = span
    if (from < this.midnights[0]!) return
    addTokens(session.totals, span, cost)
    addTokens(this.bySource[source], span, cost)
    session.requests += requests
    session.firstAt = Math.min(session.firstAt || from, from)
    session.lastAt = Math.max(session.lastAt, to)
    if (model) session.model = model

    const day = this.dayOf(from)
    // Beyond today lies what a clock that was ahead has written.
    if (day < DAYS_WINDOW) addTokens(this.days[day]!, span, cost)
    if (day === DAYS_WINDOW - 1) this.firstToday = Math.min(this.firstToday, from)
    for (const window of [this.rolling.fiveHour, this.rolling.sevenDay]) {
      if (from < window.since) continue
      addTokens(window.totals, span, cost)
      window.requests += requests
    }
  }

  private dayOf(time: number): number {
    let day = 0
    while (day < DAYS_WINDOW && time >= this.midnights[day + 1]!) day++
    return day
  }

  summary(filesScanned: number): UsageSummary {
    const { now, bySource, rolling } = this
    const byDay = this.days.map((totals, day) => ({ date: localDay(this.midnights[day]!), totals }))
    const bySession = [...this.sessions.values()].filter(({ totals }) => totals.total > 0)
    const today = byDay.at(-1)!
    const minutes = Math.max(1, (now - this.firstToday) / MINUTE_MS)
    return {
      totals: addTokens({ ...bySource.claude }, bySource.codex, bySource.codex.costUsd),
      bySource,
      byDay,
      bySession: bySession.sort((a, b) => b.totals.total - a.totals.total),
      today: {
        ...today,
        tokensPerMin: Math.round(today.totals.total / minutes),
        sessions: bySession.filter(({ lastAt }) => this.dayOf(lastAt) === DAYS_WINDOW - 1).length,
      },
      rolling,
      filesScanned,
      updatedAt: now,
    }
  }
}

export async function summarize(files: readonly ParsedFile[], now: number): Promise<UsageSummary> {
  const sums = new Sums(now)
  const seen = sessionsInSeveralPieces(files)
  let sliceEnd = performance.now() + SLICE_MS
  for (const file of files) {
    for (const run of file.pieces.flat()) {
      sums.addRun(file, run, seen.get(run.sessionId))
      if (performance.now() < sliceEnd) continue
      await pause()
      sliceEnd = performance.now() + SLICE_MS
    }
  }
  return sums.summary(files.length)
}
