import { create } from 'zustand'
import { useAgentStatusStore } from '#pages/model/statuses'
import type { LimitFallbackOffer } from '#shared/programs/limits'
import { offerTitle, waitText } from './texts.ts'

export const useLimitFallbackStore = create<{ offers: readonly LimitFallbackOffer[] }>(() => ({ offers: [] }))

export function showOffers(offers: readonly LimitFallbackOffer[]): void {
  useLimitFallbackStore.setState({ offers })
  const waits = offers.filter(({ waitAt }) => waitAt)
  const plans = Object.fromEntries(waits.map((offer) => [offer.paneId, `${offerTitle(offer)}. ${waitText(offer)}`]))
  useAgentStatusStore.setState({ plans })
}
