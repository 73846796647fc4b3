import type { Clock } from '#main/base/timing'
import type { AgentStatus } from '#shared/programs/harness'

/** A program at work prints more often; after this much silence its process is looked for. */
const QUIET_MS = 1000
/** What a dead program had started may go on to print in its place, so that there is no silence. */
const PRINTS_MS = 2000

export interface LostProgramsDeps {
  clock: Clock
  statusOf(paneId: string): AgentStatus | undefined
  /** Those of the panes whose agent programs have exited, so that only their shells are left. */
  gone(paneIds: readonly string[]): Promise<readonly string[]>
  /** The program is gone, and its pane still counts as busy, or has just got a prompt. */
  onLost(paneId: string): void
  /** The human started the pane's program by hand in a shell, which nobody but he ends. */
  isHandStarted(paneId: string): boolean
  onHandStartedGone(paneId: string): void
}

/** Finds programs that ended in the middle of a turn, killed or broken: they report nothing, and their last screen stays. */
export function createLostPrograms(deps: LostProgramsDeps) {
  const { clock, statusOf, gone, onLost, isHandStarted, onHandStartedGone } = deps
  const looks = new Map<string, Record<'soon' | 'latest', { cancel(): void }>>()
  const lost = new Set<string>()
  /** panes with a prompt of ours, whose programs have reported nothing since */
  const prompted = new Set<string>()
  const isBusy = (paneId: string) => prompted.has(paneId) || ['working', 'waiting'].includes(statusOf(paneId) ?? '')

  function endLook(paneId: string) {
    const { soon, latest } = looks.get(paneId) ?? {}
    soon?.cancel()
    latest?.cancel()
    looks.delete(paneId)
  }

  /** A look at all processes takes some time of the machine: one does for all panes that are due for it soon. */
  async function look() {
    const printed = [...looks.keys()]
    for (const paneId of printed) endLook(paneId)
    const due = printed.filter((paneId) => isBusy(paneId) || isHandStarted(paneId))
    if (due.length > 0) for (const paneId of await gone(due)) ended(paneId)
  }

  function ended(paneId: string) {
    if (isBusy(paneId)) {
      prompted.delete(paneId)
      lost.add(paneId)
      onLost(paneId)
    }
    if (isHandStarted(paneId)) onHandStartedGone(paneId)
  }

  return {
    printed(paneId: string): void {
      const pending = looks.get(paneId)
      pending?.soon.cancel()
      const after = (ms: number) => clock.after(ms, () => void look())
      looks.set(paneId, { soon: after(QUIET_MS), latest: pending?.latest ?? after(PRINTS_MS) })
    },
    /** The application has typed a prompt into the pane. */
    prompted: (paneId: string): void => void prompted.add(paneId),
    /** The pane's status tells from now on whether it is busy. */
    reported: (paneId: string): void => void prompted.delete(paneId),
    /** Whether the status is read from what a lost program left on the screen. */
    isLeftOver(paneId: string, status: AgentStatus): boolean {
      if (status === 'idle') lost.delete(paneId)
      return lost.has(paneId)
    },
    forget(paneId: string): void {
      endLook(paneId)
      lost.delete(paneId)
      prompted.delete(paneId)
    },
  }
}
