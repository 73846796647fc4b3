import { fmtWhen } from '#shared/base'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { FallbackCandidate, LimitFallbackOffer } from '#shared/programs/limits'

type Limit = LimitFallbackOffer['limit']

function kindText({ kind, model }: Limit): string {
  if (kind === 'model') return model ? `модель ${model}` : 'модель'
  return { session: 'сессия', weekly: 'неделя', credits: 'кредиты', org: 'организация', unknown: '' }[kind]
}

/** "Лимит Claude (сессия, до 18:00)" */
export function offerTitle({ from, limit }: Pick<LimitFallbackOffer, 'from' | 'limit'>): string {
  const parts = [kindText(limit), limit.resetsAt ? `до ${fmtWhen(limit.resetsAt)}` : ''].filter(Boolean)
  return `Лимит ${HARNESS_CAPS[from].short}${parts.length > 0 ? ` (${parts.join(', ')})` : ''}`
}

/** Why the conversation can't go on there. */
export function blockedReason({ availability, status }: FallbackCandidate): string {
  if (!availability) return status === 'checking' ? 'проверяю…' : 'не проверить'
  const { retryAt, message } = availability
  return availability.status === 'exhausted' && retryAt ? `лимит до ${fmtWhen(retryAt)}` : message
}

/** Empty when the pane doesn't wait for its limit's reset. */
export const waitText = ({ waitAt }: Pick<LimitFallbackOffer, 'waitAt'>, now?: number): string =>
  waitAt ? `Продолжу сам в ${fmtWhen(waitAt, now)}` : ''

export function statusText(offer: LimitFallbackOffer, now: number): string {
  const { error, status, autoAt, choice, candidates } = offer
  const goesOn = waitText(offer, now)
  if (error) return [error, goesOn].filter(Boolean).join(' ')
  if (status === 'switching') return 'Переношу беседу…'
  const next = candidates.find(({ id }) => id === choice)
  if (autoAt && next) return `Через ${Math.max(0, Math.ceil((autoAt - now) / 1000))} с продолжу: ${next.label}`
  if (goesOn) return goesOn
  if (status === 'checking') return 'Проверяю аккаунты и лимиты…'
  return candidates.length === 0 || candidates.some((candidate) => candidate.status === 'ready')
    ? ''
    : 'Продолжить пока негде.'
}
