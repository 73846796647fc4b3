// Whose turn it is in a place that the human and agents share, such as a web page or a phone.

import { pause, systemClock } from './clock.ts'

/** Who has just clicked into a field is about to write there. */
const AT_WORK_MS = 3000
/** Less than an agent's command may take. */
const LET_WORK_MS = 20_000
const LOOK_MS = 100
/** Who does something in the place has come to help, and is not left in the middle of it. */
const AT_IT_MS = 60_000

/** `humanAt`: when the human last did something there. */
export const isAtWork = (humanAt = 0): boolean => Date.now() - humanAt < AT_WORK_MS

/** Lets the human finish before an agent acts; false when he is still at work in the end. */
export async function humanFinishes(isBusy: () => boolean, signal: AbortSignal): Promise<boolean> {
  const end = Date.now() + LET_WORK_MS
  while (isBusy()) {
    if (Date.now() > end) return false
    await pause(systemClock, LOOK_MS)
    signal.throwIfAborted()
  }
  return true
}

interface HelpTime {
  /** How long the human has, unless he is at it in the end. */
  ms: number
  longestMs: number
  humanAt(): number
  onMore?(ms: number): void
  onEnd(): void
}

/** Gives the human, whom an agent has called for help, the time that he needs. Answers what ends the wait. */
export function limitHelp({ ms, longestMs, humanAt, onMore, onEnd }: HelpTime): () => void {
  const calledAt = Date.now()
  let timer = systemClock.after(ms, look)
  function look() {
    const at = humanAt()
    const left = Math.min(at + AT_IT_MS, calledAt + longestMs) - Date.now()
    if (at <= calledAt || left <= 0) return onEnd()
    timer = systemClock.after(left, look)
    onMore?.(left)
  }
  return () => timer.cancel()
}
