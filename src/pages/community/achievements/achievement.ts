import type { Tier } from '#shared/community'

export const TIER_LABEL: Readonly<Record<Tier, string>> = {
  bronze: 'Бронза',
  silver: 'Серебро',
  gold: 'Золото',
  platinum: 'Платина',
  secret: 'Секрет',
}

export const TIER_COLOR: Readonly<Record<Tier, string>> = {
  bronze: '#c08457',
  silver: '#b8c0cc',
  gold: '#e7c14b',
  platinum: '#7ad7ff',
  secret: '#c08bff',
}

/** Headings that differ from their category's own text; at present none does. */
export const CATEGORY_TITLE: ReadonlyMap<string, string> = new Map()

/** The theme's tokens under the short names that the achievements window draws with. */
export const C = {
  bg: 'var(--bg-elev)',
  bg2: 'var(--bg-elev-2)',
  border: 'var(--border)',
  text: 'var(--text)',
  dim: 'var(--text-dim)',
  faint: 'var(--text-faint)',
  accent: 'var(--accent)',
} as const
