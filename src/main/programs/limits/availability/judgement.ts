import { objectOnly, objectOrEmpty, textOnly } from '#shared/base'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { AvailabilityStatus, LimitItem, ProviderAvailability } from '#shared/programs/limits'
import type { AccountProvider } from '#shared/programs/network'
import { normalizeUsage } from '../claude/usage.ts'
import { codexBucket, normalizeCodexRateLimits } from '../codex/rate-limits.ts'
import { isOfModel } from './models.ts'

type Fields = Record<string, unknown>
type Verdict = Pick<ProviderAvailability, 'status' | 'message' | 'retryAt'>

/** How Claude Code names a sign-in with a subscription. */
export const CLAUDE_SUBSCRIPTION = 'claude.ai'
const NO_PLAN = /^(?:none|unknown|null)?$/i
const BLOCKED = /exceeded|blocked|rejected/
export const USED_UP = 'Лимит здесь тоже закончился.'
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

const CONFIRMED = 'Вход, тариф и остаток лимитов проверены.'

const isOutdated = (windows: readonly LimitItem[], now: number) =>
  windows.length === 0 || windows.some(({ resetsAt }) => resetsAt > 0 && resetsAt <= now)

/** Windows of other models that are used up stop nothing here, but the user should know. */
function noteOn(others: readonly LimitItem[]): string {
  const labels = new Set(others.filter(isUsedUp).map(({ label }) => label))
  return labels.size > 0 ? ` Отдельные лимиты моделей исчерпаны: ${[...labels].join(', ')}.` : ''
}

const COMMON: readonly string[] = ['session', 'weekly_all']

function judgeClaude(all: readonly LimitItem[], model: string, now: number) {
  const isCommon = ({ kind }: LimitItem) => COMMON.includes(kind)
  const limits = all.filter((item) => isCommon(item) || isOfModel(item.label, model))
  const judge = (): Verdict => {
    if (limits.some((item) => isUsedUp(item) || BLOCKED.test(item.severity))) {
      return verdict('exhausted', USED_UP, resetOf(limits.filter(isUsedUp), now))
    }
    if (all.length > 0 && !all.some(isCommon)) return verdict('unknown', 'Общий лимит подписки не подтверждён.')
    if (isOutdated(limits, now)) return verdict('unknown', UNCONFIRMED)
    return verdict('available', CONFIRMED + noteOn(all.filter((item) => !limits.includes(item))))
  }
  return { limits, ...judge() }
}

function judgeCodex(usage: unknown, all: readonly LimitItem[], model: string, now: number) {
  const { group, reached, credits } = codexBucket(usage, (name) => isOfModel(name, model))
  const limits = all.filter((item) => item.group === group)
  const note = noteOn(all.filter((item) => item.group !== group))
  const judge = (): Verdict => {
    if (reached || limits.some((item) => isUsedUp(item) || BLOCKED.test(item.severity))) {
      const resetsAt = resetOf(reached ? limits : limits.filter(isUsedUp), now)
      return credits
        ? verdict('available-paid', `Лимит подписки исчерпан, продолжение пойдёт за кредиты.${note}`, resetsAt)
        : verdict('exhausted', USED_UP, resetsAt)
    }
    if (limits.length === 0 && credits) {
      return verdict('available-paid', `Окна подписки не видны, работа пойдёт за кредиты.${note}`)
    }
    return isOutdated(limits, now) ? verdict('unknown', UNCONFIRMED) : verdict('available', CONFIRMED + note)
  }
  return { limits, ...judge() }
}

/**
 * Whether an account can serve this model now, by its program's report on the sign-in and the vendor's answer on usage.
 * Without a model only what all models share is judged.
 */
export function assessAvailability(
  provider: AccountProvider,
  report: unknown,
  usage: unknown,
  now = Date.now(),
  model = '',
): ProviderAvailability {
  const { signedIn, subscribed, plan = '' } = SIGN_INS[provider](objectOnly(report) ?? {})
  const known = { provider, checkedAt: now, limits: [] }
  if (!signedIn) return { ...known, ...verdict('login-required', `Войдите в ${HARNESS_CAPS[provider].label}.`) }
  if (!subscribed) {
    const message = 'Подключён другой способ оплаты. Доступ по подписке не подтверждён.'
    return { ...known, ...verdict('subscription-required', message) }
  }
  if (NO_PLAN.test(plan.trim())) return { ...known, ...verdict('unknown', 'Не удалось подтвердить тариф аккаунта.') }
  if (provider === 'codex') return { ...known, plan, ...judgeCodex(usage, normalizeCodexRateLimits(usage), model, now) }
  if (plan.toLowerCase() === 'free') {
    const message = 'Для Claude Code нужна подписка с доступом к нему.'
    return { ...known, plan, ...verdict('subscription-required', message) }
  }
  return { ...known, plan, ...judgeClaude(normalizeUsage(usage), model, now) }
}
