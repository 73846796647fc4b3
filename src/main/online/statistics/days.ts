export const DAY_MS = 86_400_000
export const MINUTE_MS = 60_000

/** Local midnight, so many calendar days from the moment's own day: a day may have 23 or 25 hours. */
export function midnightOf(time: number, daysLater = 0): number {
  const date = new Date(time)
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + daysLater).getTime()
}

/** The local date as YYYY-MM-DD. */
export function localDay(time: number): string {
  const date = new Date(time)
  const digits = (value: number, count: number) => String(value).padStart(count, '0')
  return `${digits(date.getFullYear(), 4)}-${digits(date.getMonth() + 1, 2)}-${digits(date.getDate(), 2)}`
}
