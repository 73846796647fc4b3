/** A program that the user ends takes a moment to go. */
const SUPPRESS_MS = 5000

const suppressed = new Map<string, number>()

/** The user removes, archives or restarts the pane: the end of its program is no news. */
export const suppressFinishSound = (paneId: string): void => void suppressed.set(paneId, Date.now())

export function isFinishSuppressed(paneId: string): boolean {
  const since = suppressed.get(paneId)
  if (since === undefined) return false
  // The system's clock may have been set back since.
  if (Math.abs(Date.now() - since) < SUPPRESS_MS) return true
  suppressed.delete(paneId)
  return false
}
