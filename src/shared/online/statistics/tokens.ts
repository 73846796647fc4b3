import type { ProgramWith } from '#shared/programs/harness'

/** The programs whose session files tell of tokens. */
export type UsageSource = ProgramWith<'tokenUse'>

export interface TokenCounts {
  input: number
  output: number
  cacheCreate: number
  cacheRead: number
}

export interface UsageTotals extends TokenCounts {
  total: number
  /** An estimate by list prices. */
  costUsd: number
}

export interface SessionUsage {
  id: string
  source: UsageSource
  project: string
  model?: string
  requests: number
  firstAt: number
  lastAt: number
  totals: UsageTotals
}

export interface DayUsage {
  /** Local, as YYYY-MM-DD. */
  date: string
  totals: UsageTotals
}

export interface RollingUsage {
  since: number
  totals: UsageTotals
  requests: number
}

/** The last 30 calendar days. */
export interface UsageSummary {
  totals: UsageTotals
  bySource: Record<UsageSource, UsageTotals>
  /** Today last. */
  byDay: DayUsage[]
  /** The largest first. */
  bySession: SessionUsage[]
  today: DayUsage & { tokensPerMin: number; sessions: number }
  rolling: { fiveHour: RollingUsage; sevenDay: RollingUsage }
  filesScanned: number
  updatedAt: number
}
