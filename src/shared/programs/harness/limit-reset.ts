const MINUTE_MS = 60_000
const DAY_MS = 86_400_000

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

/** "resets 5pm", "resets Mar 5, 3:30pm (Europe/Moscow)", "continuing automatically at 5pm" */
const CLAUDE_RESET =
  /\b(?:resets|automatically at) (?:([a-z]{3})[a-z]* (\d{1,2}),? )?(\d{1,2})(?::(\d{2}))? ?(am|pm)\b(?: \(([^)]+)\))?/i
/** "try again at 5:00 PM", "try again at Mar 5th, 2026 5:00 PM" */
const CODEX_RESET =
  /try again at (?:([a-z]{3})[a-z]* (\d{1,2})(?:st|nd|rd|th)?,? (\d{4}),? )?(\d{1,2}):(\d{2})(?: ?(am|pm))?/i

export interface WallDate {
  timeZone?: string
  year?: number
  /** 0 to 11 */
  month?: number
  day?: number
  /** So long a time of day counts as just passed, and not as the next day's. */
  passedMs?: number
}

const localOffset = (instant: number) => -new Date(instant).getTimezoneOffset() * MINUTE_MS

/** How far the clocks of a zone are ahead of UTC; local ones for a zone that is unknown here. */
function tzOffset(instant: number, timeZone?: string): number {
  if (!timeZone) return localOffset(instant)
  let parts: Intl.DateTimeFormatPart[]
  try {
    const fields = { year: 'numeric', month: 'numeric', day: 'numeric', hour: 'numeric', minute: 'numeric' } as const
    const format = new Intl.DateTimeFormat('en-US', { ...fields, second: 'numeric', hourCycle: 'h23', timeZone })
    parts = format.formatToParts(instant)
  } catch {
    return localOffset(instant)
  }
  const field = (type: Intl.DateTimeFormatPartTypes) => Number(parts.find((part) => part.type === type)?.value)
  const wall = Date.UTC(
    field('year'),
    field('month') - 1,
    field('day'),
    field('hour') % 24,
    field('minute'),
    field('second'),
  )
  return wall - Math.floor(instant / 1000) * 1000
}

/** The instant at which clocks show a time; without a day the next one, with a date of no year the nearest to come. */
export function wallTime(now: number, hour: number, minute: number, date: WallDate = {}): number | undefined {
  if (hour > 23 || minute > 59) return undefined
  const { timeZone, passedMs = MINUTE_MS } = date
  const offset = tzOffset(now, timeZone)
  const today = new Date(now + offset)
  const { year = today.getUTCFullYear(), month = today.getUTCMonth(), day = today.getUTCDate() } = date
  const inYear = (wanted: number) => {
    const instant = Date.UTC(wanted, month, day, hour, minute) - offset
    // clocks may be changed between now and then
    return instant + offset - tzOffset(instant, timeZone)
  }
  const instant = inYear(year)
  // Just after midnight it may be yesterday's.
  if (date.day === undefined) return [instant - DAY_MS, instant, instant + DAY_MS].find((at) => at > now - passedMs)
  if (date.month === undefined || date.year !== undefined) return instant
  return [inYear(year - 1), instant, inYear(year + 1)].find((at) => at >= now - DAY_MS)
}

function hourOfDay(hour: string, half?: string): number {
  if (!half) return Number(hour)
  return (Number(hour) % 12) + (half.toLowerCase() === 'pm' ? 12 : 0)
}

function dateOf(name?: string, day?: string, year?: string): WallDate {
  const month = MONTHS.indexOf(name?.toLowerCase() ?? '')
  return month < 0 ? {} : { month, day: Number(day), ...(year && { year: Number(year) }) }
}

/** The instant at which a limit is reset, as an agent program names it. `passedMs`: see `WallDate`. */
export function parseLimitReset(text: string, now: number, passedMs?: number): number | undefined {
  const line = text.replace(/\s+/g, ' ')
  const claude = CLAUDE_RESET.exec(line)
  if (claude) {
    const [, month, day, hour = '', minute = '0', half, timeZone] = claude
    return wallTime(now, hourOfDay(hour, half), Number(minute), { ...dateOf(month, day), timeZone, passedMs })
  }
  const codex = CODEX_RESET.exec(line)
  if (!codex) return undefined
  const [, month, day, year, hour = '', minute, half] = codex
  return wallTime(now, hourOfDay(hour, half), Number(minute), { ...dateOf(month, day, year), passedMs })
}
