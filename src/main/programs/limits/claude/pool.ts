import { readFile } from 'node:fs/promises'
import { hostname } from 'node:os'
import { activeProfileId, globalPath } from '#main/base/platform'
import { objectOrEmpty, textOnly } from '#shared/base'
import { isMissing } from '#shared/platform'
import type { LimitItem, PooledAccount } from '#shared/programs/limits'
import { severityOf } from '../codex/rate-limits.ts'
import { isWithin, type Source } from '../watch.ts'
import { normalizeUsage } from './usage.ts'

/** The gateway may have to ask both computers first. */
const STATUS_MS = 65_000
const KEPT_MS = 300_000
const KEPT_AFTER_FAILURE_MS = 30_000
const FRESH_MS = 900_000

const ACCOUNTS = [
  { id: 'primary', label: 'Основной ПК' },
  { id: 'laptop', label: 'Ноутбук' },
]
/** What the gauges show before anything is known. */
const WINDOWS: LimitItem[] = [
  { kind: 'session', label: '5ч' },
  { kind: 'weekly_all', label: 'Неделя' },
].map((window) => ({
  ...window,
  provider: 'claude',
  group: window.kind,
  percent: 0,
  severity: 'normal',
  resetsAt: 0,
  isActive: false,
  fetchedAt: 0,
}))

type Slot = Record<string, unknown>

/** One subscription of the pool and its windows. */
export interface PoolAccount {
  id: string
  label: string
  email?: string
  available: boolean
  limits: LimitItem[]
}

const earliest = (times: number[]): number => (times.length > 0 ? Math.min(...times) : 0)

function pooled(template: LimitItem, accounts: readonly PoolAccount[], now: number): LimitItem {
  const entries = accounts.map(({ id, label, email, available, limits }): PooledAccount => {
    const item = limits.find(({ kind, label: named }) => kind === template.kind && named === template.label)
    const valid = item && Number.isFinite(item.percent) && (item.resetsAt === 0 || item.resetsAt > now)
    const status = available ? (valid ? 'ok' : 'missing') : 'unavailable'
    const { percent, resetsAt = 0, fetchedAt = 0 } = item ?? {}
    return { id, label, email, percent, resetsAt, fetchedAt, status }
  })
  const counted = entries.filter(({ status }) => status === 'ok')
  const capacity = 100 * accounts.length
  const left = counted.reduce((sum, { percent = 100 }) => sum + Math.min(100, Math.max(0, 100 - percent)), 0)
  const percent = 100 - (100 * left) / Math.max(1, capacity)
  const partial = counted.length < accounts.length
  return {
    ...template,
    capacity,
    accounts: entries,
    partial,
    percent,
    severity: partial ? 'unknown' : severityOf(percent),
    resetsAt: earliest(counted.map(({ resetsAt }) => resetsAt).filter((at) => at > now)),
    fetchedAt: earliest(counted.map(({ fetchedAt }) => fetchedAt).filter((at) => at > 0)),
  }
}

/** The windows of several subscriptions as one. What is not known of an account counts as used up. */
export function aggregateClaudeLimits(accounts: readonly PoolAccount[], now: number): LimitItem[] {
  const items = accounts.flatMap(({ limits }) => limits)
  const templates = new Map((items.length > 0 ? items : WINDOWS).map((item) => [`${item.kind}:${item.label}`, item]))
  return [...templates.values()].map((template) => pooled(template, accounts, now))
}

/** What the last snapshot said of one account. */
function formerLimits(previous: readonly LimitItem[], id: string): LimitItem[] {
  return previous.flatMap(({ capacity: _capacity, accounts = [], partial: _partial, ...item }) => {
    const entry = accounts.find((account) => account.id === id)
    if (entry?.percent === undefined) return []
    const { percent, resetsAt, fetchedAt } = entry
    return [{ ...item, percent, resetsAt, fetchedAt }]
  })
}

function accountOf(slot: Slot | undefined, place: (typeof ACCOUNTS)[number], previous: readonly LimitItem[]) {
  const checkedAt = Date.parse(textOnly(slot?.checkedAt) ?? '') || 0
  const former = previous.flatMap(({ accounts = [] }) => accounts).find(({ id }) => id === place.id)
  return {
    ...place,
    email: textOnly(slot?.email) ?? former?.email,
    available: !!slot?.usage && slot.state !== 'unavailable' && checkedAt > 0 && isWithin(FRESH_MS, checkedAt),
    limits: slot?.usage
      ? normalizeUsage(slot.usage).map((item) => ({ ...item, fetchedAt: checkedAt }))
      : formerLimits(previous, place.id),
  }
}

async function askGateway(port: number, capability: string): Promise<Slot[]> {
  const response = await fetch(`http://127.0.0.1:${port}/_pool/status`, {
    headers: { Authorization: `Bearer sk-ant-oat01-local-${capability}` },
    redirect: 'error',
    signal: AbortSignal.timeout(STATUS_MS),
  })
  const { slots } = objectOrEmpty(response.ok ? await response.json() : {})
  const found = Array.isArray(slots) ? slots.map(objectOrEmpty) : []
  const complete = found.length === 2 && ACCOUNTS.every(({ id }) => found.some((slot) => slot.id === id))
  return complete ? found : []
}

/** The two subscriptions behind the terminal pool's gateway on this computer. */
export function createClaudePool() {
  let status: { key: string; until: number; slots: Slot[] } | undefined

  /** Undefined when the profile uses no pool; no slots when nothing can be learnt. */
  async function readSlots(): Promise<Slot[] | undefined> {
    let config: Record<string, unknown>
    try {
      const text = await readFile(globalPath('claude-terminal-pool.json'), 'utf8')
      config = objectOrEmpty(JSON.parse(text.replace(/^\uFEFF/, '')))
    } catch (error) {
      return isMissing(error) ? undefined : []
    }
    const { enabled, profileId, computer, capability, port } = config
    if (enabled !== true || profileId !== activeProfileId()) return undefined
    const here = String(computer).toLowerCase() === hostname().toLowerCase()
    const usable = Number.isInteger(port) && Number(port) >= 1024 && Number(port) <= 65_535
    if (!here || !usable || !/^[\da-f]{64,}$/.test(String(capability))) return []

    const key = `${port}:${capability}`
    if (status?.key === key && Date.now() < status.until) return status.slots
    const slots = await askGateway(Number(port), String(capability)).catch(() => [])
    status = { key, slots, until: Date.now() + (slots.length > 0 ? KEPT_MS : KEPT_AFTER_FAILURE_MS) }
    return slots
  }

  /** Undefined when the profile uses no pool. */
  return async (previous: LimitItem[]): Promise<Awaited<ReturnType<Source>> | undefined> => {
    const slots = await readSlots()
    if (!slots) return undefined
    const accounts = ACCOUNTS.map((place) =>
      accountOf(
        slots.find(({ id }) => id === place.id),
        place,
        previous,
      ),
    )
    return { ok: accounts.some(({ available }) => available), limits: aggregateClaudeLimits(accounts, Date.now()) }
  }
}
