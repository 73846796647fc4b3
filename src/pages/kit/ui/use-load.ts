import { useCallback, useEffect, useRef, useState } from 'react'
import { messageOf } from '#shared/base'

export interface Load<T> {
  /** The last answer; it stays during a reload and after a failure. */
  value: T | undefined
  /** Why the last try failed; empty when it did not. */
  error: string
  loading: boolean
  /** Asks again. Never rejects. */
  reload(): Promise<void>
}

interface LoadOptions {
  /** Subscribes to the event that makes the value stale. The same function at each render. */
  watch?(changed: () => void): (() => void) | undefined
  /** The reason for a failure that gives none. */
  otherwise?: string
}

/**
 * Loads a value when the view appears, and again whenever `ask` is another function: define it outside the
 * component or with `useCallback`. Only the newest request counts.
 */
export function useLoad<T>(
  ask: () => Promise<T> | undefined,
  { watch, otherwise = 'Не удалось загрузить' }: LoadOptions = {},
): Load<T> {
  const [state, setState] = useState<Omit<Load<T>, 'reload'>>({ value: undefined, error: '', loading: true })
  const requests = useRef(0)

  const reload = useCallback(async () => {
    const request = ++requests.current
    setState(({ value }) => ({ value, error: '', loading: true }))
    try {
      const value = await ask()
      if (request === requests.current) setState({ value, error: '', loading: false })
    } catch (failure) {
      const error = messageOf(failure) || otherwise
      if (request === requests.current) setState(({ value }) => ({ value, error, loading: false }))
    }
  }, [ask, otherwise])

  useEffect(() => {
    void reload()
    return watch?.(reload)
  }, [reload, watch])

  return { ...state, reload }
}
