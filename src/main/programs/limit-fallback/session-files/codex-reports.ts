import type { Clock } from '#main/base/timing'
import type { PaneLink } from '#main/programs/conversations'
import { codexHome, recentCodexRollout } from '#main/programs/sessions'
import type { LimitNotice } from '#shared/programs/limits'
import { readCodexLimit } from './codex-limit.ts'

/** A pane that prints a notice may ask several times a second. */
const READ_PAUSE_MS = 3000

export interface CodexLimitsDeps {
  clock: Clock
  pane(paneId: string): PaneLink | undefined
  report(paneId: string, notice: LimitNotice): void
}

/** Looks for the limit at which a pane's Codex stands, in the file of its session. */
export function createCodexLimits({ clock, pane, report }: CodexLimitsDeps) {
  /** the panes whose files were read just now, and whether they are to be read again */
  const resting = new Map<string, boolean>()

  async function read(paneId: string, { sessionId, storeEnv }: PaneLink) {
    const path = await recentCodexRollout(codexHome(storeEnv), sessionId)
    const notice = path && (await readCodexLimit(path))
    // The pane may run another session by now.
    if (notice && pane(paneId)?.sessionId === sessionId) report(paneId, notice)
  }

  function look(paneId: string): void {
    const link = pane(paneId)
    if (link?.provider !== 'codex' || !link.sessionId) return
    if (resting.has(paneId)) {
      resting.set(paneId, true)
      return
    }
    resting.set(paneId, false)
    void read(paneId, link)
    clock.after(READ_PAUSE_MS, () => {
      const again = resting.get(paneId)
      resting.delete(paneId)
      // Codex draws its notice before it writes it down.
      if (again) look(paneId)
    })
  }
  return { look }
}
