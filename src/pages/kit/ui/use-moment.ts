import { useCallback, useEffect, useRef, useState } from 'react'

/** A value that lasts `ms` from each time it is set. */
export function useMoment<T>(ms: number): [T | undefined, (value: T | undefined) => void] {
  const [value, setValue] = useState<T>()
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = useCallback(
    (next: T | undefined) => {
      clearTimeout(timer.current)
      timer.current = setTimeout(() => setValue(undefined), ms)
      setValue(next)
    },
    [ms],
  )
  return [value, show]
}
