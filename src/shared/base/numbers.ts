/** Where the limits cross, the lower one holds. */
export const clamp = (value: number, least: number, most: number): number => Math.max(least, Math.min(value, most))

/** As in times and dates: "07". */
export const twoDigits = (value: number): string => String(value).padStart(2, '0')

const clockTime = (at: Date): string => `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`

/** "03.01 07:05": for texts that may be read on another day. */
export function fmtDateTime(ts: number): string {
  const at = new Date(ts)
  return `${twoDigits(at.getDate())}.${twoDigits(at.getMonth() + 1)} ${clockTime(at)}`
}

/** "07:05" today, "03.01 07:05" on any other day. */
export function fmtWhen(ts: number, now = Date.now()): string {
  const at = new Date(ts)
  return at.toDateString() === new Date(now).toDateString() ? clockTime(at) : fmtDateTime(ts)
}

/** Made at its first use: that costs a start more than all the rest of this file. */
let plurals: Intl.PluralRules | undefined

/** The word that goes with a number: the forms are those for 1, for 2 and any fraction, and for 5. */
export function plural(count: number, one: string, few: string, many: string): string {
  plurals ??= new Intl.PluralRules('ru')
  const rule = plurals.select(count)
  if (rule === 'one') return one
  return rule === 'many' ? many : few
}

/** With one decimal at most: "0,4". */
export const fmtDecimal = (value: number): string => String(Math.round(value * 10) / 10).replace('.', ',')

const KB = 1024
const MB = 1024 * KB
const GB = 1024 * MB

/** Of a file or folder: "12 КБ", "4,8 МБ". Nothing for an unknown size. */
export function fmtSize(bytes?: number): string {
  if (!bytes) return ''
  if (bytes < MB) return `${Math.max(1, Math.round(bytes / KB))} КБ`
  if (bytes < GB) return `${fmtDecimal(bytes < 10 * MB ? bytes / MB : Math.round(bytes / MB))} МБ`
  return `${fmtDecimal(bytes / GB)} ГБ`
}
