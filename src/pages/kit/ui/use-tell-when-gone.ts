import { useCallback } from 'react'
import { tellUser } from './confirm.tsx'
import { useIsShown } from './use-is-shown.ts'

/**
 * For what a view shows itself, a failure or a step that is left: whoever has gone from it meanwhile would take the work for
 * done, so he is told wherever he looks. Does nothing while the view is there.
 */
export function useTellWhenGone(): (text: string) => void {
  const isShown = useIsShown()
  return useCallback((text) => void (isShown.current || tellUser(text)), [isShown])
}
