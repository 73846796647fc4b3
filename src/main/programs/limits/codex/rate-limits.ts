import { objectOnly, objectOrEmpty, textOnly } from '#shared/base'
import type { LimitItem } from '#shared/programs/limits'

type Fields = Record<string, unknown>

interface Bucket {
  id: string
  name: string
  fields: Fields
}

const DAY_MIN = 1440
const WEEK_MIN = 7 * DAY_MIN
const SLOTS = ['primary', 'secondary'] as const

export const clampPercent = (percent: number): number => Math.min(100, Math.max(0, percent))

export function severityOf(percent: number): string {
  if (percent >= 100) return 'exceeded'
  return percent >= 80 ? 'warning' : 'normal'
}

function codexWindowLabel(minutes: number): string {
  if (minutes === WEEK_MIN) return 'Неделя'
  if (minutes % DAY_MIN === 0) return `${minutes / DAY_MIN}д`
  return minutes % 60 === 0 ? `${minutes / 60}ч` : `${minutes}м`
}

/** The account's limits, each with up to two windows. */
function bucketsOf(answer: unknown): Bucket[] {
  const { rateLimitsByLimitId, rateLimits } = objectOrEmpty(answer)
  const keyed = Object.entries(objectOrEmpty(rateLimitsByLimitId)).filter(([, bucket]) => objectOnly(bucket))
  const buckets = keyed.length > 0 || !objectOnly(rateLimits) ? keyed : [['codex', rateLimits] as const]
  return buckets.map(([key, bucket]) => {
    const fields = objectOrEmpty(bucket)
    return { id: textOnly(fields.limitId) ?? key, name: textOnly(fields.limitName)?.trim() ?? '', fields }
  })
}

const groupOf = (bucketId: string) => `codex_${bucketId}`

/** The windows in the answer to "account/rateLimits/read". */
export function normalizeCodexRateLimits(answer: unknown): LimitItem[] {
  const buckets = bucketsOf(answer)
  return buckets.flatMap(({ id, name, fields }) =>
    SLOTS.flatMap((slot): LimitItem[] => {
      const { usedPercent, windowDurationMins, resetsAt } = objectOrEmpty(fields[slot])
      if (!Number.isFinite(usedPercent) || !Number.isFinite(windowDurationMins) || Number(windowDurationMins) <= 0) {
        return []
      }
      const percent = clampPercent(Number(usedPercent))
      const label = codexWindowLabel(Number(windowDurationMins))
      return [
        {
          provider: 'codex',
          kind: `${groupOf(id)}_${slot}`,
          group: groupOf(id),
          label: buckets.length > 1 && name && name !== id ? `${name} · ${label}` : label,
          percent,
          severity: severityOf(percent),
          resetsAt: (Number(resetsAt) || 0) * 1000,
          isActive: true,
          fetchedAt: 0,
        },
      ]
    }),
  )
}

const paysWithCredits = (holder: unknown) => objectOrEmpty(objectOrEmpty(holder).credits).hasCredits === true

/** What decides whether Codex works: the limit of the model itself where it has one, else that of all others. */
export function codexBucket(answer: unknown, isOfModel: (name: string) => boolean) {
  const buckets = bucketsOf(answer)
  const decisive =
    buckets.find(({ id, name }) => id !== 'codex' && isOfModel(name)) ??
    buckets.find(({ id }) => id === 'codex') ??
    buckets[0]
  return {
    group: decisive && groupOf(decisive.id),
    // The program names the field also when no limit was reached.
    reached: !!decisive?.fields.rateLimitReachedType,
    credits: paysWithCredits(decisive?.fields) || paysWithCredits(answer),
  }
}
