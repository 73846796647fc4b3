import { fmtDecimal, plural } from '#shared/base'

const scaled = (value: number, sign: string): string => fmtDecimal(value < 10 ? value : Math.round(value)) + sign

/** Short enough for a card: "12,3", "1,5k", "12k", "2,5M". */
export function fmtCount(count: number): string {
  if (!Number.isFinite(count) || count <= 0) return '0'
  if (count < 1000) return fmtDecimal(count)
  return Math.round(count / 1000) < 1000 ? scaled(count / 1000, 'k') : scaled(count / 1_000_000, 'M')
}

/** Less than a cent is told too: that is what short answers cost. */
export function fmtUsd(dollars: number): string {
  if (!Number.isFinite(dollars) || dollars < 0.0001) return '$0'
  if (dollars >= 1000) return `$${fmtCount(dollars)}`
  return `$${dollars < 0.01 ? dollars.toPrecision(1) : dollars.toFixed(2)}`.replace('.', ',')
}

export const panesCounted = (count: number): string => `${count} ${plural(count, 'панель', 'панели', 'панелей')}`

/** The word behind a count that `fmtCount` wrote: thousands and millions take the form for many. */
export const tokensWord = (tokens: number): string =>
  tokens < 1000 ? plural(Math.round(tokens), 'токен', 'токена', 'токенов') : 'токенов'

export const tokensCounted = (tokens: number): string => `${fmtCount(tokens)} ${tokensWord(tokens)}`
