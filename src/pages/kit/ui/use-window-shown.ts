import { useSyncExternalStore } from 'react'

function followVisibility(changed: () => void): () => void {
  document.addEventListener('visibilitychange', changed)
  return () => document.removeEventListener('visibilitychange', changed)
}

/** Minimised, a window shows nothing. A covered one counts as shown: the browser is started so. */
export const useWindowShown = (): boolean => useSyncExternalStore(followVisibility, () => !document.hidden)
