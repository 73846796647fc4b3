import type { Tier } from '#shared/online/statistics'

/** The tiers' colours are in the style sheet, by `data-tier`. */
export const TIER_LABEL: Readonly<Record<Tier, string>> = {
  bronze: 'Бронза',
  silver: 'Серебро',
  gold: 'Золото',
  platinum: 'Платина',
  secret: 'Секрет',
}
