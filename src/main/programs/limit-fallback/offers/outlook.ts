import { fmtWhen } from '#shared/base'
import type { LimitFallbackOffer } from '#shared/programs/limits'

/** What happens next, for a user who does not look at the pane. */
function outlook({ mode, choice, waitAt, autoAt, limit: { resetsAt = 0 } }: LimitFallbackOffer): string {
  if (mode !== 'auto') return 'Можно продолжить в другом аккаунте или CLI — откройте панель.'
  const at = resetsAt > Date.now() ? ` в ${fmtWhen(resetsAt)}` : ''
  if (choice === 'wait' && waitAt) return `Продолжу сам после сброса${at}.`
  if (choice !== 'wait' && autoAt) return 'Продолжу сам в другом аккаунте или CLI.'
  return 'Нужно ваше решение — откройте панель.'
}

/** For a user who has read that the conversation would go on elsewhere by itself. */
export const failureOf = ({ error = '', waitAt }: LimitFallbackOffer): string =>
  [
    `В другом аккаунте или CLI продолжить не удалось: ${error.replace(/\.?$/, '.')}`,
    waitAt ? `Продолжу сам в ${fmtWhen(waitAt)}.` : 'Нужно ваше решение — откройте панель.',
  ].join('\n')

/** While the places to go on are being checked, nothing is known of what comes next. */
export const newsOf = (offer: LimitFallbackOffer): string =>
  offer.status === 'checking'
    ? offer.limit.text || 'Можно продолжить в другом аккаунте или CLI.'
    : [offer.limit.text, outlook(offer)].filter(Boolean).join('\n')
