import { isRecord, numberOnly, onlyTexts } from '#shared/base'

export type Numbers = Record<string, number>

/** The statistics of one user, as they are stored. */
export interface UserStats {
  nums: Numbers
  /** Distinct texts; achievements count them. */
  sets: Record<string, string[]>
  /** Totals by day. */
  daily: Record<string, Numbers>
  hist: Record<string, Numbers>
  /** Ids of achievements, in the order of their unlocking. */
  unlocked: string[]
}

/** Keys come from pages and files, so "constructor" must be a key like any other. */
export const emptyTable = <T>(): Record<string, T> => Object.create(null)

/** The entries for which `check` has a value. */
export function tableOf<T>(raw: unknown, check: (value: unknown) => T | undefined): Record<string, T> {
  const table = emptyTable<T>()
  for (const [key, value] of isRecord(raw) ? Object.entries(raw) : []) {
    const checked = check(value)
    if (checked !== undefined) table[key] = checked
  }
  return table
}

const numbers = (value: unknown) => (isRecord(value) ? tableOf(value, numberOnly) : undefined)

export function normalizeUser(raw?: unknown): UserStats {
  const { nums, sets, daily, hist, unlocked } = isRecord(raw) ? raw : ({} as Record<string, unknown>)
  return {
    nums: tableOf(nums, numberOnly),
    sets: tableOf(sets, (value) => (Array.isArray(value) ? onlyTexts(value) : undefined)),
    daily: tableOf(daily, numbers),
    hist: tableOf(hist, numbers),
    unlocked: onlyTexts(unlocked),
  }
}

/** Adds to one bucket of a `daily` or `hist` map; answers its new total. */
export function addToBucket(maps: Record<string, Numbers>, name: string, bucket: string, amount: number): number {
  maps[name] ??= emptyTable()
  const total = (maps[name][bucket] ?? 0) + amount
  maps[name][bucket] = total
  return total
}

function mergedNumber(name: string, own: number, guest: number): number {
  if (name.startsWith('first_') || name.endsWith('_ts')) return own ? Math.min(own, guest) : guest
  return name.endsWith('_max') ? Math.max(own, guest) : own + guest
}

const joined = (own: readonly string[], guest: readonly string[]) => [...new Set([...own, ...guest])]

/** What somebody did as a guest becomes the account's. */
export function mergeInto(user: UserStats, guest: UserStats): void {
  for (const [name, value] of Object.entries(guest.nums))
    user.nums[name] = mergedNumber(name, user.nums[name] ?? 0, value)
  for (const [name, texts] of Object.entries(guest.sets)) user.sets[name] = joined(user.sets[name] ?? [], texts)
  for (const kind of ['daily', 'hist'] as const) {
    for (const [name, map] of Object.entries(guest[kind])) {
      for (const [bucket, amount] of Object.entries(map)) addToBucket(user[kind], name, bucket, amount)
    }
  }
  user.unlocked = joined(user.unlocked, guest.unlocked)
}
