import { useSyncExternalStore } from 'react'

function followVisibility(changed: () => void): () => void {
  document.addEventListener('visibilitychange', changed)
  return () => document.removeEventListener('visibilitychange', changed)
}

/** Minimised or covered, a window shows nothing. */
export const useWindowShown = (): boolean => useSyncExternalStore(followVisibility, () => !document.hidden)
