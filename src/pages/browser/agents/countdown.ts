import { useEffect, useState } from 'react'

const TICK_MS = 500

/** Whole seconds until a time; 0 without one, and afterwards. */
export function useSecondsLeft(until: number | undefined): number {
  const left = () => Math.max(0, Math.ceil(((until ?? 0) - Date.now()) / 1000))
  const [, tick] = useState(0)
  useEffect(() => {
    if (!until) return
    const timer = setInterval(() => tick((count) => count + 1), TICK_MS)
    return () => clearInterval(timer)
  }, [until])
  return left()
}
