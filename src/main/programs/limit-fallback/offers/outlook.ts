import { fmtWhen } from '#shared/base'
import type { LimitFallbackOffer } from '#shared/programs/limits'

/** What happens next, for a user who does not look at the pane. */
function outlook(offer: LimitFallbackOffer): string {
  const { from, mode, choice, waitAt, autoAt, candidates, limit } = offer
  const { resetsAt = 0 } = limit
  if (autoAt) return 'Продолжу сам в другом аккаунте или CLI.'
  const at = resetsAt > Date.now() ? ` в ${fmtWhen(resetsAt)}` : ''
  const isFree = candidates.some(({ status }) => status === 'ready')
  // Nothing moves by itself to where it is unknown what is left, or where the work costs money.
  const sooner = isFree && choice !== 'wait' ? ' Можно и раньше — откройте панель.' : ''
  if (waitAt) return `Продолжу сам после сброса${at}.${sooner}`
  if (mode === 'auto' || !isFree) return 'Нужно ваше решение — откройте панель.'
  // Claude Code waits for the reset by itself.
  const standsStill = from === 'claude' ? '' : ' Без вашего выбора агент не продолжит и после сброса.'
  return `Можно продолжить в другом аккаунте или CLI — откройте панель.${standsStill}`
}

/** For a user who has read that the conversation would go on elsewhere by itself. */
export function failureOf({ error = '', mode, waitAt }: LimitFallbackOffer): string {
  const failure = `В другом аккаунте или CLI продолжить не удалось: ${error.replace(/\.?$/, '.')}`
  if (waitAt) return `${failure}\nПродолжу сам в ${fmtWhen(waitAt)}.`
  // What only holds the move up ends without him.
  return mode === 'auto' ? failure : `${failure}\nНужно ваше решение — откройте панель.`
}

/** While the places to go on are being checked, nothing is known of what comes next. */
export const newsOf = (offer: LimitFallbackOffer): string =>
  offer.status === 'checking'
    ? offer.limit.text || 'Агент остановился.'
    : [offer.limit.text, outlook(offer)].filter(Boolean).join('\n')
