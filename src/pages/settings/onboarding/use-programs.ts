import { useCallback, useEffect, useState } from 'react'
import type { ProgramCheck } from '#bridge'

export interface Programs {
  /** Absent until the first check has answered. */
  rows?: readonly ProgramCheck[]
  checking: boolean
  error: string
  check(): void
}

/** Looks for the outside programs as soon as it is used, and again on request. */
export function usePrograms(): Programs {
  const [rows, setRows] = useState<readonly ProgramCheck[]>()
  const [checking, setChecking] = useState(true)
  const [error, setError] = useState('')

  const check = useCallback(async () => {
    setError('')
    setChecking(true)
    try {
      setRows(await globalThis.yelto?.depsCheck?.())
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || 'Не удалось проверить инструменты')
    } finally {
      setChecking(false)
    }
  }, [])

  useEffect(() => void check(), [check])
  return { rows, checking, error, check }
}
