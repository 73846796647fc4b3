/** One terminal a frame: rewrapping many at once would freeze the page. */
const NEXT_FIT_MS = 16

type Fit = () => void

const waiting = new Map<Fit, () => boolean>()
/** A turn is scheduled. */
let pumping = false

function isUrgent(urgent: () => boolean): boolean {
  try {
    return urgent()
  } catch {
    // A pane that can't tell waits its turn.
    return false
  }
}

/** Runs one fit, the first urgent one or else the oldest, and comes back while some remain. */
function pumpFit(): void {
  pumping = false
  const [next] = [...waiting].find(([, urgent]) => isUrgent(urgent)) ?? [...waiting][0] ?? []
  if (!next) return
  waiting.delete(next)
  if (waiting.size > 0) schedule(NEXT_FIT_MS)
  next()
}

function schedule(delay: number): void {
  if (pumping) return
  pumping = true
  setTimeout(pumpFit, delay)
}

const never = () => false

/** Fits a terminal in its turn; a fit that already waits keeps its place. */
export function queueFit(fit: Fit, urgent: () => boolean = never): void {
  waiting.set(fit, urgent)
  schedule(0)
}

export const dropFit = (fit: Fit): boolean => waiting.delete(fit)
