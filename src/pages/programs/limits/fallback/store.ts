import { create } from 'zustand'
import type { LimitFallbackOffer } from '#shared/programs/limits'

export const useLimitFallbackStore = create<{ offers: readonly LimitFallbackOffer[] }>(() => ({ offers: [] }))

export const showOffers = (offers: readonly LimitFallbackOffer[]): void => useLimitFallbackStore.setState({ offers })
