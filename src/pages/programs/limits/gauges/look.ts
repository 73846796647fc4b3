import { type LimitItem, limitCapacity, remainingPct } from '#shared/programs/limits'

const STALE_LIMIT_MS = 900_000
/** What was used of a window before it is drawn as nearly used up. */
const BAD_PERCENT = 95
const LOW_SHARE = 0.1
const MINUTE = 60_000

const COLORS = {
  ok: 'var(--limit-ok)',
  warn: 'var(--limit-warn)',
  bad: 'var(--limit-bad)',
  stale: 'var(--limit-stale)',
}

const isLimitStale = ({ fetchedAt }: LimitItem, now: number): boolean =>
  fetchedAt > 0 && now - fetchedAt > STALE_LIMIT_MS

/** For the end of a tooltip; empty while the value is fresh. */
export function staleNote(item: LimitItem, now: number): string {
  if (!isLimitStale(item, now)) return ''
  const minutes = Math.round((now - item.fetchedAt) / MINUTE)
  const age = minutes < 120 ? `${minutes} мин` : `${Math.round(minutes / 60)} ч`
  return `\nданные ${age} назад, обновить не удалось`
}

export function limitColor(item: LimitItem, now: number): string {
  if (item.partial || isLimitStale(item, now)) return COLORS.stale
  if (item.severity === 'warning') return COLORS.warn
  return item.severity !== 'normal' || item.percent >= BAD_PERCENT ? COLORS.bad : COLORS.ok
}

export function isLimitLow(item: LimitItem, now: number): boolean {
  if (item.partial || isLimitStale(item, now)) return false
  return remainingPct(item) <= limitCapacity(item) * LOW_SHARE || !['normal', 'warning'].includes(item.severity)
}

/** What a gauge measures, in words. */
export function scopeText({ provider, label }: LimitItem): string {
  if (provider !== 'claude') return label
  if (label === '5ч') return 'Сессия (5 часов)'
  return `Неделя, ${label === 'Неделя' ? 'все модели' : label}`
}

export function valueText(item: LimitItem): string {
  const { accounts = [], partial } = item
  if (accounts.length > 0 && !accounts.some(({ status }) => status === 'ok')) return '—'
  return `${partial ? '≥' : ''}${remainingPct(item)}%`
}
