import type { LimitFallbackOffer } from '#shared/programs/limits'

const timeOfDay = (ts: number) => new Date(ts).toLocaleTimeString('ru', { hour: '2-digit', minute: '2-digit' })

/** What happens next, for a user who does not look at the pane. */
function outlook({ mode, choice, waitAt, autoAt, limit: { resetsAt = 0 } }: LimitFallbackOffer): string {
  if (mode !== 'auto') return 'Можно продолжить в другом аккаунте или CLI — откройте панель.'
  const at = resetsAt > Date.now() ? ` в ${timeOfDay(resetsAt)}` : ''
  if (choice === 'wait' && waitAt) return `Продолжу сам после сброса${at}.`
  if (choice !== 'wait' && autoAt) return 'Продолжу сам в другом аккаунте или CLI.'
  return 'Нужно ваше решение — откройте панель.'
}

/** While the places to go on are being checked, nothing is known of what comes next. */
export const newsOf = (offer: LimitFallbackOffer): string =>
  offer.status === 'checking'
    ? offer.limit.text || 'Можно продолжить в другом аккаунте или CLI.'
    : [offer.limit.text, outlook(offer)].filter(Boolean).join('\n')
