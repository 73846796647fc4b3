export const COST_SOURCES = ['provider', 'estimate', 'unavailable', 'mixed'] as const

export const USAGE_COUNTERS = [
  'inputTokens',
  'outputTokens',
  'cacheReadTokens',
  'cacheCreateTokens',
  'costUsd',
  'durationMs',
  'turns',
] as const

/** Totals of one turn or of a whole chat. */
export interface ChatUsage extends Record<(typeof USAGE_COUNTERS)[number], number> {
  /** `mixed` is a sum over turns of different sources. */
  costSource?: (typeof COST_SOURCES)[number]
}

export const EMPTY_USAGE: Readonly<ChatUsage> = {
  inputTokens: 0,
  outputTokens: 0,
  cacheReadTokens: 0,
  cacheCreateTokens: 0,
  costUsd: 0,
  durationMs: 0,
  turns: 0,
}

function commonSource(a: ChatUsage, b: Partial<ChatUsage>): ChatUsage['costSource'] {
  if (!a.turns) return b.costSource
  return !b.turns || a.costSource === b.costSource ? a.costSource : 'mixed'
}

export function addUsage(a: ChatUsage, b: Partial<ChatUsage> | undefined): ChatUsage {
  if (!b) return a
  const sum: ChatUsage = { ...EMPTY_USAGE }
  for (const counter of USAGE_COUNTERS) sum[counter] = a[counter] + (b[counter] ?? 0)
  const costSource = commonSource(a, b)
  return costSource ? { ...sum, costSource } : sum
}
