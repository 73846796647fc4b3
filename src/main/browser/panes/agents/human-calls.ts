import type { Harness } from '#main/programs/harness'
import type { Shell } from '#main/window/shell'

/** An agent that asks again and again brings its pane forward once in that time. */
const QUIET_MS = 180_000

/**
 * Calls the user to an agent that waits for him. The window that shows its pane comes forward, unless he types: this is
 * the one place where an agent's browser may take the focus.
 */
export function createHumanCalls(
  { ui, broadcast }: Pick<Shell, 'ui' | 'broadcast'>,
  attention: Pick<Harness['attention'], 'attentionPush' | 'attentionDropWaiting'>,
) {
  const lastLoudAt = new Map<string, number>()

  /** Answers what ends the call. */
  return function callHuman(paneId: string, reason: string): () => void {
    const quiet = Date.now() - (lastLoudAt.get(paneId) ?? Number.NEGATIVE_INFINITY) < QUIET_MS
    if (!quiet) {
      lastLoudAt.set(paneId, Date.now())
      const { windows } = ui()
      // Nobody is torn away from another program.
      if (!windows.hasFocus()) windows.main()?.flash(true)
    }
    broadcast('browser:humanRequest', { paneId, reason, ...(quiet && { quiet }) })
    const call = { title: 'Агент просит помощи', text: reason, reason: 'waiting' } as const
    attention.attentionPush({ kind: 'pane', refId: paneId, ...call })
    return () => attention.attentionDropWaiting('pane', paneId)
  }
}
