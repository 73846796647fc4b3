import { objectOrEmpty, oneOf, textOrEmpty } from '#shared/base'
import { nextCron, parseCron } from './cron.ts'
import { type RoutineSchedule, SCHEDULE_KINDS } from './routine.ts'

/** More often an agent would have no time to work. */
const MIN_INTERVAL_MIN = 5
const MINUTE_MS = 60_000
const MAX_CRON = 100
/** An hour of runs at the shortest distance, so that a distance too short shows. */
const CHECKED_RUNS = 12

const WRONG_TIME = 'укажите время в формате ЧЧ:ММ'

const isWeekDay = (day: unknown): day is number => Number.isInteger(day) && Number(day) >= 0 && Number(day) <= 6
const weekDays = (days: readonly unknown[] = []): number[] => [...new Set(days.filter(isWeekDay))].sort()

function parseTime(text: unknown): { hour: number; minute: number } | undefined {
  const [, hour, minute] = /^(\d{1,2}):(\d{2})$/.exec(textOrEmpty(text)) ?? []
  const time = { hour: Number(hour), minute: Number(minute) }
  return time.hour <= 23 && time.minute <= 59 ? time : undefined
}

/** A time that the clock jumps over in spring comes as much later as the jump is long. */
function nextAtTime(from: number, hour: number, minute: number, days?: readonly number[]): number | undefined {
  const today = new Date(from)
  for (let i = 0; i <= 7; i++) {
    const run = new Date(today.getFullYear(), today.getMonth(), today.getDate() + i, hour, minute)
    if (run.getTime() > from && (!days || days.includes(run.getDay()))) return run.getTime()
  }
  return undefined
}

/** The first run after `from`. */
export function nextRun(schedule: RoutineSchedule, from: number): number | undefined {
  const { kind, everyMin = Number.NaN } = schedule
  if (kind === 'interval') {
    return everyMin >= MIN_INTERVAL_MIN && everyMin < Infinity ? from + Math.round(everyMin) * MINUTE_MS : undefined
  }
  if (kind === 'cron') {
    const parsed = parseCron(schedule.cron ?? '')
    return parsed.ok ? nextCron(parsed.cron, from) : undefined
  }
  const time = parseTime(schedule.time)
  return time && nextAtTime(from, time.hour, time.minute, kind === 'weekly' ? weekDays(schedule.days) : undefined)
}

function cronFault(text: string): string | undefined {
  const parsed = parseCron(text)
  if (!parsed.ok) return parsed.error
  let last = nextCron(parsed.cron, Date.now())
  if (last === undefined) return 'такой даты в календаре не бывает — запусков не будет'
  for (let i = 0; i < CHECKED_RUNS; i++) {
    const next = nextCron(parsed.cron, last)
    if (next === undefined) break
    if (next - last < MIN_INTERVAL_MIN * MINUTE_MS) return 'запуски чаще раза в 5 минут не нужны'
    last = next
  }
  return undefined
}

type GivenSchedule = { [Field in keyof RoutineSchedule]?: unknown }

/** What is wrong with a schedule, in words for the user. */
export function validateSchedule({ kind, time, days, everyMin, cron }: GivenSchedule): string | undefined {
  switch (kind) {
    case 'daily':
      return parseTime(time) ? undefined : WRONG_TIME
    case 'weekly':
      if (!parseTime(time)) return WRONG_TIME
      return Array.isArray(days) && days.some(isWeekDay) ? undefined : 'выберите хотя бы один день недели'
    case 'interval':
      return Number(everyMin) >= MIN_INTERVAL_MIN ? undefined : 'интервал не меньше 5 минут'
    case 'cron':
      return cronFault(textOrEmpty(cron))
    default:
      return 'неизвестный тип расписания'
  }
}

/** The fields that have the right type, whatever the kind; nothing when it is not valid. */
export function normalizeSchedule(raw: unknown): RoutineSchedule | undefined {
  const given = objectOrEmpty(raw)
  const kind = oneOf(SCHEDULE_KINDS, undefined)(given.kind)
  if (!kind) return undefined
  const schedule: RoutineSchedule = { kind }
  if (typeof given.time === 'string') schedule.time = given.time.trim().slice(0, 5)
  if (Array.isArray(given.days)) schedule.days = weekDays(given.days)
  if (Number.isFinite(given.everyMin)) schedule.everyMin = Math.round(Number(given.everyMin))
  if (typeof given.cron === 'string') schedule.cron = given.cron.trim().slice(0, MAX_CRON)
  return validateSchedule(schedule) ? undefined : schedule
}
