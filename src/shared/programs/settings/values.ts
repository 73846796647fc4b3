// What one stored or sent value may become. Each rule takes anything and never throws.

import { isRecord } from '#shared/base'

const MAX_LIST_ITEMS = 64
const MAX_ITEM_LENGTH = 120
const MAX_MAP_NAME_LENGTH = 64
const MAX_HOTKEYS = 128
const MAX_COUNT = 1_000_000

const toNumber = (value: unknown): number =>
  value === null || ['number', 'string', 'boolean'].includes(typeof value) ? Number(value) : Number.NaN

export function clampNum(value: unknown, min: number, max: number, fallback: number): number {
  const number = toNumber(value)
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : fallback
}

export function clampInt(value: unknown, min: number, max: number, fallback: number): number {
  const number = toNumber(value)
  return Number.isFinite(number) ? Math.min(max, Math.max(min, Math.round(number))) : fallback
}

export const asString = (value: unknown, fallback: string): string =>
  typeof value === 'string' && value.trim() ? value : fallback

export const asFlag = (value: unknown, fallback: boolean): boolean => (typeof value === 'boolean' ? value : fallback)

export const asChoice = <T extends string>(value: unknown, choices: readonly T[], fallback: T): T =>
  choices.find((choice) => choice === value) ?? fallback

export function asKeyList(value: unknown): string[] {
  if (!Array.isArray(value)) return []
  const kept = new Set<string>()
  for (const item of value) {
    const key = typeof item === 'string' ? item.trim() : ''
    if (key && key.length <= MAX_ITEM_LENGTH) kept.add(key)
    if (kept.size === MAX_LIST_ITEMS) break
  }
  return [...kept]
}

const namedEntries = (value: unknown): [string, unknown][] =>
  isRecord(value) ? Object.entries(value).filter(([name]) => name && name.length <= MAX_MAP_NAME_LENGTH) : []

export function asCountMap(value: unknown): Record<string, number> {
  const counts = namedEntries(value)
    .map(([name, count]) => [name, clampInt(count, 0, MAX_COUNT, 0)] as const)
    .filter(([, count]) => count > 0)
  return Object.fromEntries(counts.slice(0, MAX_LIST_ITEMS))
}

export function asHotkeyMap(value: unknown): Record<string, string> {
  const hotkeys = namedEntries(value).flatMap(([name, keys]) =>
    typeof keys === 'string' && keys.length <= MAX_MAP_NAME_LENGTH ? [[name, keys.trim()] as const] : [],
  )
  return Object.fromEntries(hotkeys.slice(0, MAX_HOTKEYS))
}
