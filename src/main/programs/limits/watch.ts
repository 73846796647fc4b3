import type { LimitItem, LimitsSnapshot } from '#shared/programs/limits'

/** The start is busy enough without the programs that are asked. */
const FIRST_TICK_MS = 25_000
const REFRESH_MS = 60_000
/** Pages that ask within this time get the last answer. */
const FRESH_MS = 30_000
/** Each look at Codex starts a program. */
const CODEX_MIN_INTERVAL_MS = 300_000

/** One program's limits, given the last ones. Never rejects: what it cannot learn it answers as it was. */
export type Source = (previous: LimitItem[]) => Promise<{ ok: boolean; limits: LimitItem[] }>

export interface LimitsWatchDeps {
  claude: Source
  codex: Source
  /** Whether no window shows the gauges now. */
  paused(): boolean
  changed(snapshot: LimitsSnapshot): void
}

/** False also when the clock has been set back since. */
export const isWithin = (ms: number, since: number, now = Date.now()): boolean => now >= since && now - since < ms

/** Keeps the last known limits, and renews them sparingly. */
export function createLimitsWatch({ claude, codex, paused, changed }: LimitsWatchDeps) {
  let cache: LimitsSnapshot = { ok: false, updatedAt: 0, limits: [] }
  let fetching: Promise<LimitsSnapshot> | undefined
  let started = false
  let codexHeld = false
  let codexAskedAt = 0

  async function askCodex(previous: LimitItem[], background: boolean) {
    const soon = isWithin(CODEX_MIN_INTERVAL_MS, codexAskedAt)
    if (codexHeld || (background && previous.length > 0 && soon)) {
      return { ok: previous.length > 0, limits: previous }
    }
    codexAskedAt = Date.now()
    return codex(previous)
  }

  async function fetchLimits(background: boolean): Promise<LimitsSnapshot> {
    const of = (provider: string) => cache.limits.filter((item) => item.provider === provider)
    const results = await Promise.all([claude(of('claude')), askCodex(of('codex'), background)])
    const updatedAt = Date.now()
    return {
      ok: results.some(({ ok }) => ok),
      updatedAt,
      // What was only kept has its own, earlier time: by that the gauges know that it is old.
      limits: results.flatMap(({ limits }) =>
        limits.map((item) => ({ ...item, fetchedAt: item.fetchedAt || updatedAt })),
      ),
    }
  }

  function fetchOnce(background: boolean): Promise<LimitsSnapshot> {
    fetching ??= fetchLimits(background)
      .then((snapshot) => {
        cache = snapshot
        return snapshot
      })
      .finally(() => {
        fetching = undefined
      })
    return fetching
  }

  async function tick() {
    if (paused()) return
    const before = JSON.stringify(cache.limits)
    await fetchOnce(true)
    if (JSON.stringify(cache.limits) !== before) changed(cache)
  }
  const tickSafely = () => void tick().catch((error) => console.error('[limits]', error))

  return {
    /** `all`: the user looks at them now, so Codex is asked too, however soon after the start. */
    async getLimits(all = false): Promise<LimitsSnapshot> {
      if (all) codexHeld = false
      // It may have begun without Codex, or be waiting for its answer.
      while (all && fetching) await fetching
      const lacksCodex = all && codexAskedAt === 0
      return isWithin(FRESH_MS, cache.updatedAt) && !lacksCodex ? cache : fetchOnce(false)
    },

    start() {
      if (started) return
      started = true
      codexHeld = true
      const first = () => {
        codexHeld = false
        tickSafely()
        setInterval(tickSafely, REFRESH_MS).unref()
      }
      setTimeout(first, FIRST_TICK_MS).unref()
    },
  }
}
