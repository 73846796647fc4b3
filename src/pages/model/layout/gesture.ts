// While a pointer drags something, terminals wait with their fits and canvas windows don't animate.
let running = 0

export const gestureActive = (): boolean => running > 0

/** Follows the pointer until it is released; the returned function ends the gesture at once. */
export function beginGesture(onMove: (event: PointerEvent) => void, onEnd: () => void): () => void {
  let ended = false
  const end = (): void => {
    if (ended) return
    ended = true
    running = Math.max(0, running - 1)
    window.removeEventListener('pointermove', move, true)
    window.removeEventListener('pointerup', end, true)
    window.removeEventListener('pointercancel', end, true)
    onEnd()
  }
  const move = (event: PointerEvent): void => {
    // The release was lost, for example outside the window.
    if (event.buttons === 0) end()
    else onMove(event)
  }
  running++
  // In the capture phase: widgets below may keep pointer events to themselves.
  window.addEventListener('pointermove', move, true)
  window.addEventListener('pointerup', end, true)
  window.addEventListener('pointercancel', end, true)
  return end
}

/** For so long after a relayout, terminals fit at once instead of waiting for quiet. */
const DISCRETE_RELAYOUT_MS = 100
let discreteRelayoutAt = Number.NEGATIVE_INFINITY

/** Notes that the layout changed in one step, not by a drag. */
export function markDiscreteRelayout(): void {
  discreteRelayoutAt = performance.now()
}

export const discreteRelayoutRecent = (): boolean => performance.now() - discreteRelayoutAt < DISCRETE_RELAYOUT_MS
