import { objectOnly, objectOrEmpty, textOnly } from '#shared/base'
import type { LimitItem } from '#shared/programs/limits'
import { clampPercent, severityOf } from '../codex/rate-limits.ts'

const LONGEST_RETRY_MS = 3_600_000
const WEEKLY = 'seven_day'

const timeOf = (value: unknown): number => Date.parse(textOnly(value) ?? '') || 0

function keyedWindow(name: string, window: unknown): LimitItem[] {
  const { utilization, resets_at } = objectOrEmpty(window)
  if (!Number.isFinite(utilization) || !(name === 'five_hour' || name.startsWith(WEEKLY))) return []
  const known = { five_hour: ['session', '5ч'], [WEEKLY]: ['weekly_all', 'Неделя'] }[name]
  const [kind = '', label = ''] = known ?? [`weekly_scoped_${name}`, name.replace(`${WEEKLY}_`, '')]
  const percent = clampPercent(Number(utilization))
  return [
    {
      provider: 'claude',
      kind,
      group: name,
      label,
      percent,
      severity: severityOf(percent),
      resetsAt: timeOf(resets_at),
      isActive: true,
      fetchedAt: 0,
    },
  ]
}

function listedLimit(entry: unknown): LimitItem[] {
  const { kind: named, percent, group, severity, resets_at, is_active, scope } = objectOrEmpty(entry)
  const kind = textOnly(named)
  if (!kind || !Number.isFinite(percent)) return []
  const model = textOnly(objectOrEmpty(objectOrEmpty(scope).model).display_name)
  const label = { session: '5ч', weekly_all: 'Неделя', weekly_scoped: model || 'Модель' }[kind] ?? (model || kind)
  return [
    {
      provider: 'claude',
      kind,
      group: textOnly(group) ?? kind,
      label,
      percent: clampPercent(Number(percent)),
      severity: textOnly(severity) ?? 'normal',
      resetsAt: timeOf(resets_at),
      isActive: is_active === true,
      fetchedAt: 0,
    },
  ]
}

/** The windows in the vendor's answer, which comes as a list or keyed by window. */
export function normalizeUsage(answer: unknown): LimitItem[] {
  const fields = objectOnly(answer)
  if (!fields || Array.isArray(answer)) return []
  if (Array.isArray(fields.limits)) return fields.limits.flatMap(listedLimit)
  return Object.entries(fields).flatMap(([name, window]) => keyedWindow(name, window))
}

/** A window that has been reset since says nothing any more. */
export const withoutPassedResets = (items: readonly LimitItem[], now: number): LimitItem[] =>
  items.filter(({ resetsAt }) => resetsAt <= 0 || resetsAt > now)

/** The wait that a service asks for: seconds or a date, at most an hour; 0 without one. */
export function retryAfterMs(header: string | null, now = Date.now()): number {
  const text = header?.trim() ?? ''
  const ms = Number(text) > 0 ? Number(text) * 1000 : /\D/.test(text) ? Date.parse(text) - now || 0 : 0
  return Math.min(LONGEST_RETRY_MS, Math.max(0, ms))
}
