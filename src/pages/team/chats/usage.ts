import { fmtUsd, tokensCounted } from '#pages/kit/format'
import { fmtDecimal, twoDigits } from '#shared/base'
import type { ChatMeta, ChatUsage } from '#shared/programs/chats'

type Usage = Partial<ChatUsage>

const totalTokens = (usage: Usage = {}): number =>
  (usage.inputTokens ?? 0) + (usage.outputTokens ?? 0) + (usage.cacheReadTokens ?? 0) + (usage.cacheCreateTokens ?? 0)

interface WithUsage {
  usage?: Usage
}

/** Of the whole conversation: of a long one the page has only the end, and the record misses what ended just now. */
export const chatTokens = (chat?: Pick<ChatMeta, 'lastUsage'>, view?: WithUsage): number =>
  Math.max(totalTokens(chat?.lastUsage), totalTokens(view?.usage))

export function fmtDur(ms: number): string {
  if (!Number.isFinite(ms) || ms < 0) return ''
  if (ms < 10_000) return `${fmtDecimal(ms / 1000)} с`
  // Rounded before it is split, or 119.7 s would be a minute and 60 seconds.
  const seconds = Math.round(ms / 1000)
  if (seconds < 60) return `${seconds} с`
  return `${Math.floor(seconds / 60)} мин ${twoDigits(seconds % 60)} с`
}

function costText({ costUsd = 0, costSource }: Usage): string {
  const cost = costUsd > 0 ? fmtUsd(costUsd) : ''
  if (costSource === 'unavailable' || (costSource === 'estimate' && !cost)) return 'Стоимость недоступна'
  if (costSource === 'estimate') return `Оценка ${cost}; списание провайдера недоступно`
  return cost && costSource === 'mixed' ? `Частичная оценка ${cost}` : cost
}

export function usageLine(usage: Usage = {}, durationMs = usage.durationMs): string {
  const tokens = totalTokens(usage)
  return [tokens > 0 && tokensCounted(tokens), durationMs && fmtDur(durationMs), costText(usage)]
    .filter(Boolean)
    .join(' · ')
}
