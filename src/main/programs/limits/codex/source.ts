import type { LimitItem } from '#shared/programs/limits'
import { converse } from '../conversation.ts'
import { codexAppServerLaunch } from '../launch.ts'
import type { Source } from '../watch.ts'
import { normalizeCodexRateLimits } from './rate-limits.ts'

const TIMEOUT_MS = 10_000
/** Codex ends by itself when its input is closed; a wrapper around it may not. */
const GRACE_MS = 2000
const RATE_LIMITS = 6

type Env = Record<string, string | undefined>

/** Asks the program for its account's limits. */
const readCodexRateLimits = (command: string, version: string, env: Env): Promise<object> =>
  converse<object>({
    launch: codexAppServerLaunch(command, env),
    env,
    timeoutMs: TIMEOUT_MS,
    graceMs: GRACE_MS,
    isCodex: true,
    refusals: {
      late: 'Codex rate limits timeout',
      ended: (code) => `Codex App Server exited (${code ?? 'signal'})`,
    },
    hello: [
      {
        method: 'initialize',
        id: 0,
        params: { clientInfo: { name: 'yeltocode', title: 'YeltoCode', version } },
      },
      { method: 'initialized', params: {} },
      { method: 'account/rateLimits/read', id: RATE_LIMITS },
    ],
    take({ id, error, result }) {
      if (id !== RATE_LIMITS) return undefined
      if (error) throw new Error('Codex rate limits request failed')
      return Object(result)
    },
  })

export interface CodexSourceDeps {
  command(): string
  version: string
  /** The environment on Codex's route; null when it must not go out now. */
  env(): Promise<Env | null>
}

/** The limits of the account that Codex is signed in to. What fails leaves the last values as they were. */
export const createCodexSource =
  ({ command, version, env }: CodexSourceDeps): Source =>
  async (previous: LimitItem[]) => {
    try {
      const routed = await env()
      if (!routed) return { ok: previous.length > 0, limits: previous }
      const limits = normalizeCodexRateLimits(await readCodexRateLimits(command(), version, routed))
      return limits.length > 0 ? { ok: true, limits } : { ok: false, limits: previous }
    } catch {
      return { ok: false, limits: previous } // gauges tell their age; a missing program is no fault
    }
  }
