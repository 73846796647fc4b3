import { plural } from '#pages/kit/format'

const scaled = (value: number, sign: string): string => value.toFixed(value < 10 ? 1 : 0) + sign
const isSome = (value: number): boolean => Number.isFinite(value) && value > 0

/** A count of tokens. */
export function fmt(tokens: number): string {
  if (!isSome(tokens)) return '0'
  if (tokens >= 1e6) return scaled(tokens / 1e6, 'M')
  return tokens >= 1000 ? scaled(tokens / 1000, 'k') : String(Math.round(tokens))
}

/** The word behind a count that `fmt` wrote: thousands and millions take the form for many. */
export const tokensWord = (tokens: number): string =>
  tokens < 1000 ? plural(Math.round(tokens), 'токен', 'токена', 'токенов') : 'токенов'

export const requestsCounted = (count: number): string => `${count} ${plural(count, 'запрос', 'запроса', 'запросов')}`

export function fmtUsd(dollars: number): string {
  if (!isSome(dollars)) return '$0'
  return dollars >= 1000 ? `$${(dollars / 1000).toFixed(1)}k` : `$${dollars.toFixed(2)}`
}

/** DD.MM of a date written YYYY-MM-DD. */
export function shortDate(date: string): string {
  const [, month, day] = date.split('-')
  return month && day ? `${day}.${month}` : date
}
