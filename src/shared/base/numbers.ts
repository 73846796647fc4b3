/** Where the limits cross, the lower one holds. */
export const clamp = (value: number, least: number, most: number): number => Math.max(least, Math.min(value, most))

/** As in times and dates: "07". */
export const twoDigits = (value: number): string => String(value).padStart(2, '0')

const clockTime = (at: Date): string => `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`

/** "07:05" today, "03.01 07:05" on any other day. */
export function fmtWhen(ts: number, now = Date.now()): string {
  const at = new Date(ts)
  const today = at.toDateString() === new Date(now).toDateString()
  return today ? clockTime(at) : `${twoDigits(at.getDate())}.${twoDigits(at.getMonth() + 1)} ${clockTime(at)}`
}
