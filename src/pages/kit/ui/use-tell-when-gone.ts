import { useCallback } from 'react'
import { tellUser } from './confirm.tsx'
import { useIsShown } from './use-is-shown.ts'

/**
 * For a failure that a view shows itself: whoever has left it meanwhile would take the work for done, so he is told
 * wherever he looks. Does nothing while the view is there.
 */
export function useTellWhenGone(): (text: string) => void {
  const isShown = useIsShown()
  return useCallback((text) => void (isShown.current || tellUser(text)), [isShown])
}
