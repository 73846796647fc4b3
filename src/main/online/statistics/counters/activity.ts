import { DAY_MS, MINUTE_MS, midnightOf } from '../days.ts'
import type { Tally } from './tally.ts'

/** A longer pause ends a working session. */
const SESSION_GAP_MS = 30 * MINUTE_MS
const SUNDAY = 0
const SATURDAY = 6

/** The sets of days, by the hours that put a day into them. */
const DAYS_BY_HOURS = {
  night_owl_days: [22, 23, 0, 1, 2, 3, 4],
  early_bird_days: [5, 6, 7],
  deep_night_days: [2, 3, 4],
}

function beginDay(tally: Tally): void {
  tally.inc('active_days_total')
  const midnight = midnightOf(tally.t)
  const before = tally.num('__last_active_day_ts')
  const absence = Math.round((midnight - before) / DAY_MS) - 1
  if (before && absence > 0) tally.setMax('longest_absence_days', absence)
  tally.set('__last_active_day_ts', midnight)

  const weekday = tally.date.getDay()
  if (weekday === SATURDAY || weekday === SUNDAY) tally.addSet('weekend_days_total', tally.day)
  if (weekday !== SUNDAY || !tally.hasYesterday('active_days_set')) return
  tally.inc('weekend_pair_completed')
  if (!tally.addSet('weekend_pairs_set', tally.day)) return
  tally.inc('weekend_streak')
  tally.setMax('weekend_streak_max', tally.num('weekend_streak'))
}

/** The user is at work at this moment. */
export function markActive(tally: Tally): void {
  tally.firstTs('first_login_ts')
  const before = tally.num('last_active_ts')
  const pause = tally.t - before
  if (!before || pause > SESSION_GAP_MS) tally.inc('sessions_total')
  else if (pause > 0) tally.inc('total_active_minutes', pause / MINUTE_MS)
  tally.set('last_active_ts', tally.t)

  if (tally.bumpDayStreak('active_days_set', 'active_day_streak')) beginDay(tally)

  const hour = tally.date.getHours()
  tally.addSet('distinct_active_hours', String(hour))
  for (const [set, hours] of Object.entries(DAYS_BY_HOURS)) if (hours.includes(hour)) tally.addSet(set, tally.day)
  if (hour === 0) tally.inc('midnight_strike_count')
}
