import { claudeHome, configuration } from '#main/base/platform'
import type { Network } from '#main/programs/network'
import { readClaudeOauth } from '#main/programs/network'
import { builtinAccountId } from '#shared/programs/network'
import { isWithin, type Source } from '../watch.ts'
import { normalizeUsage, retryAfterMs, withoutPassedResets } from './usage.ts'

/** The vendor refuses whoever asks more often. */
const MIN_INTERVAL_MS = 300_000
/** After a refusal that names no time. */
const BACKOFF_MS = 600_000
/** The route may be open again soon. */
const NO_ROUTE_MS = 60_000
const REQUEST_MS = 10_000

/** What the vendor said last, for all who ask it: the gauges, and checks of whether the account can work. */
export function createClaudeUsage({ fetchForProvider }: Pick<Network, 'fetchForProvider'>) {
  let askedAt = 0
  let interval = 0
  let refusal = { at: 0, ms: 0 }
  let last: { answer: unknown; at: number } | undefined

  const usage = {
    /** The vendor's answer for the sign-in of an account; null when that account's route does not lead there now. */
    request: (token: string, accountId: string) =>
      fetchForProvider(
        'claude',
        configuration.claudeUsage,
        {
          headers: {
            Authorization: `Bearer ${token}`,
            'anthropic-beta': 'oauth-2025-04-20',
            'Content-Type': 'application/json',
          },
          signal: AbortSignal.timeout(REQUEST_MS),
        },
        accountId,
      ),
    last: () => last,
    note(answer: unknown) {
      last = { answer, at: Date.now() }
    },
    /** When the vendor may be asked again; 0 for now. */
    backoff: () => (isWithin(refusal.ms, refusal.at) ? refusal.at + refusal.ms : 0),
    noteBackoff(ms: number) {
      const at = Date.now()
      if (at + ms > usage.backoff()) refusal = { at, ms }
    },
  }

  async function readToken(): Promise<string | undefined> {
    const { accessToken, expiresAt } = (await readClaudeOauth(claudeHome()).catch(() => null)) ?? {}
    const expired = typeof expiresAt === 'number' && expiresAt > 0 && expiresAt <= Date.now()
    return typeof accessToken === 'string' && !expired ? accessToken : undefined
  }

  const source: Source = async (previous) => {
    const now = Date.now()
    const kept = withoutPassedResets(previous, now)
    const waiting = { ok: previous.length > 0, limits: kept }
    const failed = { ok: false, limits: kept }
    if (isWithin(interval, askedAt) || usage.backoff()) {
      const limits = last && isWithin(MIN_INTERVAL_MS, last.at) ? normalizeUsage(last.answer) : []
      return limits.length > 0 ? { ok: true, limits } : waiting
    }
    const token = await readToken()
    // No pause is noted: a user who signs in is seen at the next tick.
    if (!token) return failed
    askedAt = now
    interval = MIN_INTERVAL_MS
    try {
      const response = await usage.request(token, builtinAccountId('claude'))
      if (!response) {
        interval = NO_ROUTE_MS
        return waiting
      }
      if (response.status === 429) {
        usage.noteBackoff(retryAfterMs(response.headers.get('retry-after')) || BACKOFF_MS)
        return waiting
      }
      if (!response.ok) return failed
      usage.note(await response.json())
      return { ok: true, limits: normalizeUsage(last?.answer) }
    } catch {
      return failed // no network, or an answer that makes no sense: the gauges tell their age
    }
  }

  return { ...usage, source }
}

export type ClaudeUsage = ReturnType<typeof createClaudeUsage>
