import { useCallback, useEffect, useRef, useState } from 'react'

/** A value that lasts `ms` from each time it is set, unless it is set for another time. */
export function useMoment<T>(ms: number): [T | undefined, (value: T | undefined, ms?: number) => void] {
  const [value, setValue] = useState<T>()
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = useCallback(
    (next: T | undefined, lasts = ms) => {
      clearTimeout(timer.current)
      timer.current = setTimeout(() => setValue(undefined), lasts)
      setValue(next)
    },
    [ms],
  )
  return [value, show]
}
