import { objectOnly, objectOrEmpty, textOnly } from '#shared/base'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { AvailabilityStatus, LimitItem, ProviderAvailability } from '#shared/programs/limits'
import type { AccountProvider } from '#shared/programs/network'
import { normalizeUsage } from '../claude/usage.ts'
import { codexMainBucket, normalizeCodexRateLimits } from '../codex/rate-limits.ts'

type Fields = Record<string, unknown>
type Verdict = Pick<ProviderAvailability, 'status' | 'message' | 'retryAt'>

/** How Claude Code names a sign-in with a subscription. */
export const CLAUDE_SUBSCRIPTION = 'claude.ai'
const NO_PLAN = /^(?:none|unknown|null)?$/i
const BLOCKED = /exceeded|blocked|rejected/
const UNCONFIRMED = 'Сервис не подтвердил актуальный остаток лимитов.'

const verdict = (status: AvailabilityStatus, message: string, retryAt?: number): Verdict => ({
  status,
  message,
  ...(retryAt !== undefined && { retryAt }),
})

const isUsedUp = ({ percent }: LimitItem) => percent >= 100

/** The latest reset still to come. */
function resetOf(windows: readonly LimitItem[], now: number): number | undefined {
  const times = windows.map(({ resetsAt }) => resetsAt).filter((at) => at > now)
  return times.length > 0 ? Math.max(...times) : undefined
}

/** What each program's report says of who is signed in. */
const SIGN_INS: Record<AccountProvider, (report: Fields) => { signedIn: boolean; subscribed: boolean; plan?: string }> =
  {
    claude: ({ loggedIn, authMethod, apiProvider, subscriptionType }) => ({
      signedIn: loggedIn === true,
      subscribed: authMethod === CLAUDE_SUBSCRIPTION && apiProvider === 'firstParty',
      plan: textOnly(subscriptionType),
    }),
    codex({ account, requiresOpenaiAuth }) {
      const { type, planType } = objectOrEmpty(account)
      return {
        signedIn: !!type,
        subscribed: type === 'chatgpt' && requiresOpenaiAuth !== false,
        plan: textOnly(planType),
      }
    },
  }

function judgeClaude(windows: readonly LimitItem[], now: number): Verdict {
  const stopped = windows.filter((item) => isUsedUp(item) || BLOCKED.test(item.severity))
  if (stopped.length > 0) {
    return verdict('exhausted', 'Лимит здесь тоже закончился.', resetOf(windows.filter(isUsedUp), now))
  }
  if (isOutdated(windows, now)) return verdict('unknown', UNCONFIRMED)
  const common = windows.some(({ kind }) => kind === 'session' || kind === 'weekly_all')
  if (!common) return verdict('unknown', 'Общий лимит подписки не подтверждён.')
  return verdict('available', CONFIRMED)
}

const CONFIRMED = 'Вход, тариф и остаток лимитов проверены.'

const isOutdated = (windows: readonly LimitItem[], now: number) =>
  windows.length === 0 || windows.some(({ resetsAt }) => resetsAt > 0 && resetsAt <= now)

function judgeCodex(usage: unknown, all: readonly LimitItem[], now: number) {
  const { group, reached, credits } = codexMainBucket(usage)
  const windows = all.filter((item) => item.group === group)
  const others = new Set(all.filter((item) => item.group !== group && isUsedUp(item)).map(({ label }) => label))
  const note = others.size > 0 ? ` Отдельные лимиты моделей исчерпаны: ${[...others].join(', ')}.` : ''
  const judge = (): Verdict => {
    if (reached || windows.some((item) => isUsedUp(item) || BLOCKED.test(item.severity))) {
      if (credits) {
        return verdict('available-paid', `Лимит подписки исчерпан, продолжение пойдёт за кредиты.${note}`)
      }
      const waited = reached ? windows : windows.filter(isUsedUp)
      return verdict('exhausted', 'Лимит здесь тоже закончился.', resetOf(waited, now))
    }
    if (windows.length === 0 && credits) {
      return verdict('available-paid', `Окна подписки не видны, работа пойдёт за кредиты.${note}`)
    }
    return isOutdated(windows, now) ? verdict('unknown', UNCONFIRMED) : verdict('available', CONFIRMED + note)
  }
  return { limits: windows, ...judge() }
}

/** Whether an account can work now, by its program's report on the sign-in and the vendor's answer on usage. */
export function assessAvailability(
  provider: AccountProvider,
  report: unknown,
  usage: unknown,
  now = Date.now(),
): ProviderAvailability {
  const { signedIn, subscribed, plan = '' } = SIGN_INS[provider](objectOnly(report) ?? {})
  const known = { provider, checkedAt: now, limits: [] }
  if (!signedIn) return { ...known, ...verdict('login-required', `Войдите в ${HARNESS_CAPS[provider].label}.`) }
  if (!subscribed) {
    const message = 'Подключён другой способ оплаты. Доступ по подписке не подтверждён.'
    return { ...known, ...verdict('subscription-required', message) }
  }
  if (NO_PLAN.test(plan.trim())) return { ...known, ...verdict('unknown', 'Не удалось подтвердить тариф аккаунта.') }
  if (provider === 'codex') return { ...known, plan, ...judgeCodex(usage, normalizeCodexRateLimits(usage), now) }
  if (plan.toLowerCase() === 'free') {
    const message = 'Для Claude Code нужна подписка с доступом к нему.'
    return { ...known, plan, ...verdict('subscription-required', message) }
  }
  const limits = normalizeUsage(usage)
  return { ...known, plan, limits, ...judgeClaude(limits, now) }
}
