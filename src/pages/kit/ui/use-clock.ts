import { useEffect, useState } from 'react'

/** The time, as of the last of the ticks with which the view is drawn anew. */
export function useClock(tickMs: number): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), tickMs)
    return () => clearInterval(timer)
  }, [tickMs])
  return now
}
