import type { Shell } from '#main/window/shell'

/** An agent that asks again and again is heard once in that time. */
const QUIET_MS = 180_000

/**
 * Tells all windows that an agent waits. The one that shows its pane comes forward, unless the user types: this is the one
 * place where an agent's browser may take the focus.
 */
export function createHumanCalls(
  { ui, broadcast }: Pick<Shell, 'ui' | 'broadcast'>,
  called: (paneId: string, reason: string) => void,
) {
  const lastLoudAt = new Map<string, number>()

  return function callHuman(paneId: string, reason: string): void {
    const quiet = Date.now() - (lastLoudAt.get(paneId) ?? Number.NEGATIVE_INFINITY) < QUIET_MS
    if (!quiet) {
      lastLoudAt.set(paneId, Date.now())
      called(paneId, reason)
      const { desktop, windows } = ui()
      // Nobody is torn away from another program.
      if (!desktop.windows.focused()) windows.main()?.flash(true)
    }
    broadcast('browser:humanRequest', { paneId, reason, ...(quiet && { quiet }) })
  }
}
