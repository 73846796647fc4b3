import { showOffers } from './store.ts'

/** Follows the offers for panes at their limits until the returned function is called. */
export function initLimitFallback(): () => void {
  let told = false
  const end = yelto.onLimitFallbackChanged((offers) => {
    told = true
    showOffers(offers)
  })
  yelto.limitFallbackList().then(
    (offers) => {
      if (!told) showOffers(offers)
    },
    () => {}, // the next change brings the list
  )
  return () => {
    told = true
    end?.()
  }
}
