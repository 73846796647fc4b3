import { HARNESS_CAPS, programsWith } from '#shared/programs/harness'
import type { AccountProvider } from '#shared/programs/network'

/** One account of a limit that is pooled over several. */
export interface PooledAccount {
  id: string
  label: string
  email?: string
  /** the share used; absent when nothing is known of it */
  percent?: number
  /** 0 when unknown */
  resetsAt: number
  fetchedAt: number
  status: 'ok' | 'missing' | 'unavailable'
}

/** One window of a subscription's usage. Times are ms since the epoch, and 0 when unknown. */
export interface LimitItem {
  provider: AccountProvider
  /** the window's lasting name within its provider */
  kind: string
  group: string
  /** short, as it stands beside the gauge */
  label: string
  /** the share used, 0 to 100 */
  percent: number
  /** "normal", "warning", "exceeded", "unknown", or the vendor's own word */
  severity: string
  resetsAt: number
  isActive: boolean
  fetchedAt: number
  /** 100 for each account of a pool; absent for a single account */
  capacity?: number
  /** not every account of the pool is counted */
  partial?: boolean
  accounts?: PooledAccount[]
}

export interface LimitsSnapshot {
  /** at least one program's limits could be read */
  ok: boolean
  /** 0 before the first look */
  updatedAt: number
  limits: LimitItem[]
}

/** The programs whose subscriptions have limits, as they stand in the header. */
export const LIMIT_PROVIDERS = programsWith('limits').map((id) => ({ id, label: HARNESS_CAPS[id].short }))

type Window = Pick<LimitItem, 'provider' | 'kind'>
type Share = Pick<LimitItem, 'percent' | 'capacity'>

/** What stands in the setting `limitsHidden` for one window. */
export const limitKey = ({ provider, kind }: Window): string => `${provider}:${kind}`

/** What stands in the setting `limitsHidden` for all windows of a program. */
export const providerKey = (provider: string): string => `${provider}:*`

export const isLimitVisible = (item: Window, hidden: readonly string[]): boolean =>
  !hidden.includes(providerKey(item.provider)) && !hidden.includes(limitKey(item))

export const limitCapacity = ({ capacity = 0 }: Share): number => (capacity > 0 ? capacity : 100)

/** What is left, in percent of one account. */
export function remainingPct(item: Share): number {
  const capacity = limitCapacity(item)
  return Math.min(capacity, Math.max(0, Math.round(((100 - item.percent) * capacity) / 100)))
}
