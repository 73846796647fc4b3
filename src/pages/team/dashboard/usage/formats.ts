import { plural } from '#shared/base'

/** The word behind a count that `fmtCount` wrote: thousands and millions take the form for many. */
export const tokensWord = (tokens: number): string =>
  tokens < 1000 ? plural(Math.round(tokens), 'токен', 'токена', 'токенов') : 'токенов'

export const requestsCounted = (count: number): string => `${count} ${plural(count, 'запрос', 'запроса', 'запросов')}`

/** DD.MM of a date written YYYY-MM-DD. */
export function shortDate(date: string): string {
  const [, month, day] = date.split('-')
  return month && day ? `${day}.${month}` : date
}
