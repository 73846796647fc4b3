import type { Result } from '#shared/base'

// Five-field cron expressions in local time: numbers, lists, ranges and steps. No names, and no "?", "L", "W" or "#".

const FIELDS = [
  { name: 'минуты', lowest: 0, highest: 59 },
  { name: 'часы', lowest: 0, highest: 23 },
  { name: 'день месяца', lowest: 1, highest: 31 },
  { name: 'месяц', lowest: 1, highest: 12 },
  { name: 'день недели', lowest: 0, highest: 7 },
] as const

/** Each value once, in ascending order. */
type Values = readonly number[]

export interface Cron {
  minutes: Values
  hours: Values
  months: Values
  /** Absent for `*`: with both day fields given, either of them is enough; a step of one counts as given. */
  monthDays?: Values
  weekDays?: Values
}

/** 29 February may be eight years away. */
const MAX_DAYS = 366 * 8

class CronError extends Error {}

const range = (from: number, to: number, step: number): number[] =>
  Array.from({ length: Math.floor((to - from) / step) + 1 }, (_, i) => from + i * step)

function valuesOfPart(part: string, { name, lowest, highest }: (typeof FIELDS)[number]): number[] {
  const refuse = (reason: string) => new CronError(`cron: поле ${name} — ${reason}`)
  const match = /^(\*|\d+)(?:-(\d+))?(?:\/(\d+))?$/.exec(part)
  if (!match) throw refuse(`непонятно «${part}»`)
  const [, start, end, step] = match
  if (start === '*' && end !== undefined) throw refuse('«*-N» не бывает')
  if (step !== undefined && Number(step) < 1) throw refuse('шаг должен быть ≥ 1')
  const from = start === '*' ? lowest : Number(start)
  const isOpen = start === '*' || (end === undefined && step !== undefined)
  const to = isOpen ? highest : Number(end ?? start)
  if (Math.min(from, to) < lowest || Math.max(from, to) > highest) throw refuse(`значение вне ${lowest}–${highest}`)
  if (to < from) throw refuse('диапазон задом наперёд')
  return range(from, to, Number(step ?? 1))
}

export function parseCron(text: string): Result<{ cron: Cron }> {
  const given = text.trim().split(/\s+/)
  if (given.length !== FIELDS.length) return { ok: false, error: 'cron: нужно ровно 5 полей' }
  try {
    const sets = FIELDS.map((field, i) => {
      const values = given[i]!.split(',').flatMap((part) => valuesOfPart(part, field))
      // Sunday is both 0 and 7.
      const days = i === 4 ? values.map((day) => day % 7) : values
      return [...new Set(days)].sort((a, b) => a - b)
    })
    const cron: Cron = { minutes: sets[0]!, hours: sets[1]!, months: sets[3]! }
    if (given[2] !== '*') cron.monthDays = sets[2]
    if (given[4] !== '*') cron.weekDays = sets[4]
    return { ok: true, cron }
  } catch (error) {
    if (error instanceof CronError) return { ok: false, error: error.message }
    throw error
  }
}

function fitsDay({ months, monthDays, weekDays }: Cron, day: Date): boolean {
  if (!months.includes(day.getMonth() + 1)) return false
  const fitting = [monthDays?.includes(day.getDate()), weekDays?.includes(day.getDay())]
  return monthDays && weekDays ? fitting.includes(true) : !fitting.includes(false)
}

/**
 * The first run after `from`. A time that the clock jumps over in spring has no run that day. One that it shows twice
 * in autumn counts the first time only.
 */
export function nextCron(cron: Cron, from: number): number | undefined {
  const start = new Date(from)
  for (let i = 0; i < MAX_DAYS; i++) {
    // Noon exists on every day.
    const day = new Date(start.getFullYear(), start.getMonth(), start.getDate() + i, 12)
    if (!fitsDay(cron, day)) continue
    for (const hour of cron.hours) {
      if (i === 0 && hour < start.getHours()) continue
      for (const minute of cron.minutes) {
        const run = new Date(day.getFullYear(), day.getMonth(), day.getDate(), hour, minute)
        if (run.getTime() > from && run.getHours() === hour && run.getMinutes() === minute) return run.getTime()
      }
    }
  }
  return undefined
}
