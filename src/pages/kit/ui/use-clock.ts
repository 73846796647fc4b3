import { useEffect, useState } from 'react'

/** Ages are shown in minutes. */
const AGE_MS = 30_000

/** The time, as of the last of the ticks with which the view is drawn anew. */
export function useClock(tickMs = AGE_MS): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), tickMs)
    return () => clearInterval(timer)
  }, [tickMs])
  return now
}
