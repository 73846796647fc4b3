import type { AchievementView } from '#shared/online/statistics'

export type Filter = 'all' | 'unlocked' | 'locked'

const progressOf = ({ cur, need }: AchievementView): number => (need > 0 ? cur / need : 0)

/** By category, in the order of the table; within one, what is unlocked and then what is nearest. */
export function groupAchievements(all: readonly AchievementView[], filter: Filter): [string, AchievementView[]][] {
  const kept = all.filter(({ unlocked }) => filter === 'all' || unlocked === (filter === 'unlocked'))
  const sorted = kept.toSorted((a, b) => Number(b.unlocked) - Number(a.unlocked) || progressOf(b) - progressOf(a))
  return [...new Set(kept.map(({ category }) => category))].map((category) => [
    category,
    sorted.filter((row) => row.category === category),
  ])
}
