import { twoDigits } from '#shared/base'

const MINUTE = 60_000
const DAY_HOURS = 24

/** What is left until then, in whole minutes. */
function timeLeft(resetsAt: number, now: number) {
  const minutes = Math.round((resetsAt - now) / MINUTE)
  const hours = Math.floor(minutes / 60)
  return {
    passed: resetsAt <= now,
    minutes: minutes % 60,
    hours: hours % DAY_HOURS,
    days: Math.floor(hours / DAY_HOURS),
  }
}

/** When a limit is reset, as part of a sentence; empty when that isn't known. */
export function fmtReset(resetsAt: number, now = Date.now()): string {
  if (!resetsAt) return ''
  const { passed, minutes, hours, days } = timeLeft(resetsAt, now)
  if (passed) return 'сброс вот-вот'
  if (days > 0) return `сброс через ${days}д ${hours}ч`
  return `сброс через ${hours > 0 ? `${hours}ч ` : ''}${minutes}м`
}

/** When a limit resets, for a place with little room. */
export function fmtResetShort(resetsAt: number, now = Date.now()): string {
  if (!resetsAt) return ''
  const { passed, minutes, hours, days } = timeLeft(resetsAt, now)
  if (passed) return 'вот-вот'
  if (days > 0) return `${days}д ${hours}ч`
  return hours > 0 ? `${hours}:${twoDigits(minutes)}` : `${minutes}м`
}
