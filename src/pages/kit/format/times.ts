import { twoDigits } from '#shared/base'

/** Writes local times. A formatter would keep the time zone in which it was made, and the user may travel. */
export function localFormat(options: Intl.DateTimeFormatOptions): (time: number) => string {
  let made: { offset: number; format: Intl.DateTimeFormat } | undefined
  return (time) => {
    const offset = new Date().getTimezoneOffset()
    // Making one takes far longer than using it.
    if (made?.offset !== offset) made = { offset, format: new Intl.DateTimeFormat('ru', options) }
    return made.format.format(time)
  }
}

const MINUTE_MS = 60_000
const DAY_MS = 86_400_000

/** How long ago a moment was. */
export function relTime(ms: number): string {
  const minutes = Math.floor((Date.now() - ms) / MINUTE_MS)
  if (minutes < 1) return 'только что'
  if (minutes < 60) return `${minutes} мин назад`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours} ч назад`
  const days = Math.floor(hours / 24)
  return days < 30 ? `${days} дн назад` : `${Math.floor(days / 30)} мес назад`
}

/** Days before today's midnight from which on a group takes a moment. */
const GROUPS: readonly [days: number, name: string][] = [
  [0, 'Сегодня'],
  [1, 'Вчера'],
  [6, 'На этой неделе'],
  [29, 'В этом месяце'],
]

export function dateGroup(ms: number, now = Date.now()): string {
  const midnight = new Date(now).setHours(0, 0, 0, 0)
  return GROUPS.find(([days]) => ms >= midnight - days * DAY_MS)?.[1] ?? 'Раньше'
}

const MINUTE = 60
const HOUR = 60 * MINUTE

/** For how long something has been going on. */
export function fmtSince(since: number | undefined, now = Date.now()): string {
  if (!since) return ''
  const seconds = Math.max(0, Math.round((now - since) / 1000))
  if (seconds < MINUTE) return `${seconds} с`
  const minutes = Math.floor(seconds / MINUTE)
  if (seconds < HOUR) return `${minutes} мин`
  return `${Math.floor(minutes / 60)}ч ${twoDigits(minutes % 60)}м`
}

/** The age of a moment, short enough for the end of a row. */
export function fmtAge(time: number, now = Date.now()): string {
  const minutes = Math.floor(Math.round((now - time) / 1000) / MINUTE)
  if (minutes < 1) return 'сейчас'
  if (minutes < 60) return `${minutes} мин`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours} ч`
  const days = Math.floor(hours / 24)
  return days < 30 ? `${days} д` : `${Math.floor(days / 30)} мес`
}
