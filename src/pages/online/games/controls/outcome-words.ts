import { plural } from '#shared/base'

/** What so many games of one outcome are called. */
export const OUTCOME_WORDS = {
  wins: (count: number) => plural(count, 'победа', 'победы', 'побед'),
  draws: (count: number) => plural(count, 'ничья', 'ничьи', 'ничьих'),
  losses: (count: number) => plural(count, 'поражение', 'поражения', 'поражений'),
}
