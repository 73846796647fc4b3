import type { Clock } from '#main/base/timing'
import type { PaneLink } from '#main/programs/conversations'
import { codexHome, recentCodexRollout } from '#main/programs/sessions'
import type { LimitNotice } from '#shared/programs/limits'
import { codexStandsStill, readCodexLimit } from './codex-limit.ts'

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

  const fileOf = ({ sessionId, storeEnv }: PaneLink) => recentCodexRollout(codexHome(storeEnv), sessionId)

  async function read(paneId: string, link: PaneLink) {
    const path = await fileOf(link)
    const notice = path && (await readCodexLimit(path))
    // The pane may run another session by now.
    if (notice && pane(paneId)?.sessionId === link.sessionId) report(paneId, notice)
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

  /** A limit has ended the last turn of the pane's session, also one that is over by now. */
  async function standsStill(paneId: string): Promise<boolean> {
    const link = pane(paneId)
    const path = link?.sessionId && (await fileOf(link))
    // While the file can't be read, an offer too many does less harm than an agent that nobody has go on.
    return !!path && codexStandsStill(path).catch(() => true)
  }
  return { look, standsStill }
}
