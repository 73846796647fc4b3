import type { Achievement, AchievementView } from '#shared/online/statistics'
import type { Numbers, UserStats } from '../counters/user-stats.ts'
import { DAY_MS } from '../days.ts'
import { ACHIEVEMENTS } from './table.ts'

/** Whole days; 0 for a moment that has not come. */
export const daysSince = (time: number | undefined): number =>
  time ? Math.max(0, Math.floor((Date.now() - time) / DAY_MS)) : 0

/** The numbers that the metric of an achievement can name. */
const deriveNums = ({ nums, sets, unlocked }: UserStats): Numbers => ({
  ...nums,
  ...Object.fromEntries(Object.entries(sets).map(([name, texts]) => [name, texts.length])),
  days_since_first_login: daysSince(nums.first_login_ts),
  days_since_first_workspace: daysSince(nums.first_workspace_ts),
  achievements_unlocked_count: unlocked.length,
})

/** Unlocks, for good, what the user has reached, and answers it. */
export function evaluate(user: UserStats): Achievement[] {
  const numbers = deriveNums(user)
  const reached = ACHIEVEMENTS.filter(
    ({ id, metric, threshold }) => (numbers[metric] ?? 0) >= threshold && !user.unlocked.includes(id),
  )
  if (reached.length > 0) user.nums.achievements_unlocked_count = user.unlocked.push(...reached.map(({ id }) => id))
  return reached
}

export function buildAchievementViews(user: UserStats): AchievementView[] {
  const numbers = deriveNums(user)
  return ACHIEVEMENTS.map((row) => ({
    ...row,
    unlocked: user.unlocked.includes(row.id),
    cur: Math.trunc(numbers[row.metric] ?? 0),
    need: row.threshold,
  }))
}
