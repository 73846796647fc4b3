import { plural } from '#shared/base'

export const requestsCounted = (count: number): string => `${count} ${plural(count, 'запрос', 'запроса', 'запросов')}`

/** DD.MM of a date written YYYY-MM-DD. */
export function shortDate(date: string): string {
  const [, month, day] = date.split('-')
  return month && day ? `${day}.${month}` : date
}
