import { plural, twoDigits } from '#shared/base'
import type { RoutineSchedule, ScheduleKind } from '#shared/team/teammates'

export const DEFAULT_TIME = '09:00'
const WORKDAYS = [1, 2, 3, 4, 5]
export const MIN_EVERY = 5
export const DEFAULT_EVERY = 60
const MINUTE_MS = 60_000
const DAY_MIN = 1440

/** Monday first; the numbers are the calendar's own. */
export const DAYS: readonly { day: number; label: string }[] = [
  { day: 1, label: 'Пн' },
  { day: 2, label: 'Вт' },
  { day: 3, label: 'Ср' },
  { day: 4, label: 'Чт' },
  { day: 5, label: 'Пт' },
  { day: 6, label: 'Сб' },
  { day: 0, label: 'Вс' },
]

/** The fields of the kind, each as it was in the schedule or as it is at first. */
export function scheduleOf(
  kind: ScheduleKind,
  { time, days, everyMin, cron }: Partial<RoutineSchedule> = {},
): RoutineSchedule {
  const fields: Record<ScheduleKind, Omit<RoutineSchedule, 'kind'>> = {
    daily: { time: time || DEFAULT_TIME },
    weekly: { time: time || DEFAULT_TIME, days: days?.length ? days : WORKDAYS },
    interval: { everyMin: Math.max(MIN_EVERY, everyMin || DEFAULT_EVERY) },
    cron: { cron: cron || '0 9 * * 1-5' },
  }
  return { kind, ...fields[kind] }
}

function daysText(days: readonly number[]): string {
  if (days.length === 0) return 'Ни в один день'
  if (days.length === DAYS.length) return 'Каждый день'
  const names = DAYS.filter(({ day }) => days.includes(day)).map(({ label }) => label.toLowerCase())
  const text = names.join(', ')
  return text.charAt(0).toUpperCase() + text.slice(1)
}

function everyText(minutes: number): string {
  const days = minutes / DAY_MIN
  if (Number.isInteger(days)) return `Каждые ${days} ${plural(days, 'день', 'дня', 'дней')}`
  const hours = minutes / 60
  if (Number.isInteger(hours)) return `Каждые ${hours} ${plural(hours, 'час', 'часа', 'часов')}`
  return `Каждые ${minutes} мин`
}

export function describeSchedule({ kind, time, days, everyMin, cron }: RoutineSchedule): string {
  switch (kind) {
    case 'daily':
      return `Каждый день в ${time || DEFAULT_TIME}`
    case 'weekly':
      return `${daysText(days ?? [])} в ${time || DEFAULT_TIME}`
    case 'interval':
      return everyText(Math.max(MIN_EVERY, everyMin || DEFAULT_EVERY))
    case 'cron':
      return `cron: ${cron || '* * * * *'}`
  }
}

export function fmtNextRun(time: number | undefined, now = Date.now()): string {
  if (!time) return '—'
  if (time <= now) return 'вот-вот'
  const minutes = Math.round((time - now) / MINUTE_MS)
  if (minutes < 60) return `через ${minutes} мин`
  const at = new Date(time)
  const tomorrow = new Date(now)
  if (at.toDateString() === tomorrow.toDateString()) {
    const rest = minutes % 60
    return `через ${Math.floor(minutes / 60)} ч${rest ? ` ${twoDigits(rest)} мин` : ''}`
  }
  tomorrow.setDate(tomorrow.getDate() + 1)
  const clock = `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`
  if (at.toDateString() === tomorrow.toDateString()) return `завтра ${clock}`
  return `${twoDigits(at.getDate())}.${twoDigits(at.getMonth() + 1)} ${clock}`
}
