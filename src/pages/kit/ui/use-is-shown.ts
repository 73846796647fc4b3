import { type RefObject, useEffect, useRef } from 'react'

/** Whether the view is still there when something that it has begun ends: then it can say so itself. */
export function useIsShown(): Readonly<RefObject<boolean>> {
  const isShown = useRef(false)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])
  return isShown
}
