import { claudeHome, profileEnv, stripNestedSessionMarkers } from '#main/base/platform'
import type { Network } from '#main/programs/network'
import { readClaudeOauth, refusesCountry } from '#main/programs/network'
import { sharedRuns } from '#shared/base'
import { NOT_SERVED } from '#shared/programs/harness'
import type { AccountUse, AvailabilityStatus, ProviderAvailability } from '#shared/programs/limits'
import { builtinAccountId, CLAUDE_ROUTER_ID } from '#shared/programs/network'
import type { AppSettings } from '#shared/programs/settings'
import { retryAfterMs } from '../claude/usage.ts'
import type { ClaudeUsage } from '../claude/vendor.ts'
import { isWithin } from '../watch.ts'
import { assessAvailability, CLAUDE_SUBSCRIPTION } from './judgement.ts'
import { claudeReport, codexReport } from './sign-in-reports.ts'

type Env = Record<string, string | undefined>
type Report = Record<string, unknown>

/** The gauges' last answer is as good as a new one. */
const USAGE_FRESH_MS = 120_000
/** The gauges' last answer is better than none. */
const USAGE_STALE_OK_MS = 600_000
const BACKOFF_MS = 60_000
const MINUTE = 60_000

const SIGNED_OUT = 'Авторизация Claude истекла. Выполните вход заново.'
const THROTTLED = 'Сервис временно ограничил проверку.'

export interface AvailabilityDeps {
  commands(): Pick<AppSettings, 'claudeCmd' | 'codexCmd'>
  storedSecretEnv(): Record<string, string>
  network: Pick<Network, 'planSpawn'>
  usage: ClaudeUsage
}

/** On Windows `Path` and `PATH` are one variable: what was set last under any of its names is the one that counts. */
function withoutDoubles(env: Env, named: Env): Env {
  const names = new Map(Object.keys(named).map((name) => [name.toLowerCase(), name]))
  return Object.fromEntries(Object.entries(env).filter(([name]) => (names.get(name.toLowerCase()) ?? name) === name))
}

/** Finds out whether an account can serve a model now, without sending the model a prompt. */
export function createAvailability({ commands, storedSecretEnv, network, usage }: AvailabilityDeps) {
  const checks = sharedRuns<ProviderAvailability>()
  const codexProbes = sharedRuns<Awaited<ReturnType<typeof codexReport>>>()

  async function checkCodex(env: Env, model?: string) {
    const command = commands().codexCmd.trim() || 'codex'
    const key = `${env.CODEX_HOME?.toLowerCase() ?? ''}|${command}`
    const { report, usage: limits } = await codexProbes(key, () => codexReport(command, env))
    return assessAvailability('codex', report, limits, Date.now(), model)
  }

  const claudeIs = (status: AvailabilityStatus, message: string, more: Partial<ProviderAvailability> = {}) => ({
    provider: 'claude' as const,
    status,
    message,
    checkedAt: Date.now(),
    limits: [],
    ...more,
  })

  /** An account that was added with a token of its own: its program knows neither plan nor limits. */
  async function checkByToken(
    report: Report,
    token: string,
    accountId: string,
    model?: string,
  ): Promise<ProviderAvailability> {
    const plan = 'аккаунт'
    const response = await usage.request(token, accountId).catch(() => null)
    if (response?.status === 401) return claudeIs('login-required', SIGNED_OUT)
    if (response && (await refusesCountry(response))) return claudeIs('unknown', `${NOT_SERVED}.`)
    const answer = response?.ok ? await response.json().catch(() => undefined) : undefined
    if (answer !== undefined) {
      const asSubscription = { ...report, authMethod: CLAUDE_SUBSCRIPTION, subscriptionType: plan }
      return assessAvailability('claude', asSubscription, answer, Date.now(), model)
    }
    const message = 'Вход есть, остаток лимитов этого аккаунта проверить нельзя.'
    return claudeIs('available-unverified', message, { plan })
  }

  async function checkClaude(
    env: Env,
    { accountId, byEnv }: { accountId: string; byEnv: boolean },
    model?: string,
  ): Promise<ProviderAvailability> {
    const report = await claudeReport(commands().claudeCmd.trim() || 'claude', env, byEnv)
    const token = env.CLAUDE_CODE_OAUTH_TOKEN
    if (token && report.loggedIn === true && report.authMethod === 'oauth_token') {
      return checkByToken(report, token, accountId, model)
    }
    const judge = (answer: unknown) => assessAvailability('claude', report, answer, Date.now(), model)
    const signIn = judge(undefined)
    if (signIn.status !== 'unknown' || !signIn.plan) return signIn

    const home = env.CLAUDE_CONFIG_DIR || claudeHome()
    const own = home === claudeHome()
    const shared = own ? usage.last() : undefined
    /** By what the gauges learnt not long ago. */
    const bySnapshot = (reason: string) => {
      if (!shared || !isWithin(USAGE_STALE_OK_MS, shared.at)) return undefined
      const judged = judge(shared.answer)
      if (judged.status !== 'available') return judged
      const minutes = Math.max(1, Math.round((Date.now() - shared.at) / MINUTE))
      return { ...judged, message: `${reason} Остаток — по данным шкал ${minutes} мин назад.` }
    }
    const throttled = (retryAt: number) =>
      bySnapshot(THROTTLED) ??
      claudeIs('unknown', 'Сервис временно ограничил проверку лимитов. Повторите позже.', { retryAt })
    const unverified = () =>
      bySnapshot('Вход есть.') ??
      claudeIs(
        'available-unverified',
        'Вход есть, но остаток лимитов сейчас не проверить: токен обновится при запуске Claude.',
        { plan: signIn.plan },
      )

    if (shared && isWithin(USAGE_FRESH_MS, shared.at)) return judge(shared.answer)
    if (own && usage.backoff()) return throttled(usage.backoff())

    const oauth = await readClaudeOauth(home)
    // The program may keep its sign-in where only it can read.
    if (!oauth) return claudeIs('unknown', 'CLI вошёл в аккаунт, но проверка лимитов этой авторизации недоступна.')
    if (!oauth.accessToken) return claudeIs('unknown', 'Не удалось получить доступ к проверке лимитов.')
    const { accessToken, expiresAt, refreshToken, refreshTokenExpiresAt = Number.POSITIVE_INFINITY } = oauth
    const refreshable = !!refreshToken && refreshTokenExpiresAt > Date.now()
    if (typeof expiresAt === 'number' && expiresAt <= Date.now() && refreshable) return unverified()

    const response = await usage.request(accessToken, builtinAccountId('claude'))
    if (!response) return claudeIs('unknown', 'Не удалось проверить лимиты через защищённое подключение.')
    if (response.status === 429) {
      const wait = retryAfterMs(response.headers.get('retry-after')) || BACKOFF_MS
      if (own) usage.noteBackoff(wait)
      return throttled(Date.now() + wait)
    }
    if (response.status === 401) {
      return refreshable ? unverified() : claudeIs('login-required', SIGNED_OUT)
    }
    if (await refusesCountry(response)) return claudeIs('unknown', `${NOT_SERVED}.`)
    if (response.status === 403) {
      return claudeIs('subscription-required', 'Claude не подтвердил доступ этой подписки.')
    }
    if (!response.ok) return claudeIs('unknown', 'Сервис не ответил на проверку лимитов.')
    const answer = await response.json()
    if (own) usage.note(answer)
    return judge(answer)
  }

  async function check({ provider, accountId, model }: AccountUse, cwd?: string): Promise<ProviderAvailability> {
    if (accountId === CLAUDE_ROUTER_ID) {
      const message = 'Yelto Router: работа идёт за баланс Router, без подписки.'
      return claudeIs('available-paid', message, { plan: 'Yelto Router' })
    }
    const launch = {
      paneId: 'subscription-preflight',
      agent: provider,
      cwd: cwd ?? claudeHome(),
      cols: 80,
      rows: 24,
    }
    // Without a name the guard would take the account that the user has made the default.
    const wanted = accountId || builtinAccountId(provider)
    const plan = await network.planSpawn({ ...launch, accountId: wanted })
    if (plan.block) return { ...claudeIs('unknown', plan.block), provider }
    const named = { ...profileEnv(), ...plan.env }
    const env = withoutDoubles({ ...process.env, ...storedSecretEnv(), ...named }, named)
    stripNestedSessionMarkers(env)
    if (provider === 'codex') return checkCodex(env, model)
    return checkClaude(env, { accountId: plan.accountId ?? wanted, byEnv: plan.apiKeyHelper === '' }, model)
  }

  return (use: AccountUse, cwd?: string): Promise<ProviderAvailability> => {
    const { provider, accountId, model } = use
    const { claudeCmd, codexCmd } = commands()
    return checks([provider, accountId, model, cwd, claudeCmd, codexCmd].join(':'), () =>
      check(use, cwd).catch((error) => {
        console.warn('[limits]', error)
        const message = 'Не удалось проверить CLI, вход и лимиты. Проверьте установку, авторизацию и подключение.'
        return { ...claudeIs('unknown', message), provider }
      }),
    )
  }
}
