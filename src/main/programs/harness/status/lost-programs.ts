import type { Clock } from '#main/base/timing'
import type { AgentStatus } from '#shared/programs/harness'

/** A working program prints every second; after this much silence its process is looked for. */
const QUIET_MS = 3000

export interface LostProgramsDeps {
  clock: Clock
  statusOf(paneId: string): AgentStatus | undefined
  /** The pane's agent program has exited, and only its shell is left. */
  isGone(paneId: string): Promise<boolean>
  /** The program is gone, and its pane still counts as busy, or has just got a prompt. */
  onLost(paneId: string): void
  /** The human started the pane's program by hand in a shell, which nobody but he ends. */
  isHandStarted(paneId: string): boolean
  onHandStartedGone(paneId: string): void
}

/** Finds programs that ended in the middle of a turn, killed or broken: they report nothing, and their last screen stays. */
export function createLostPrograms(deps: LostProgramsDeps) {
  const { clock, statusOf, isGone, onLost, isHandStarted, onHandStartedGone } = deps
  const looks = new Map<string, { cancel(): void }>()
  const lost = new Set<string>()
  /** panes with a prompt of ours, whose programs have reported nothing since */
  const prompted = new Set<string>()
  const isBusy = (paneId: string) => prompted.has(paneId) || ['working', 'waiting'].includes(statusOf(paneId) ?? '')

  async function look(paneId: string) {
    looks.delete(paneId)
    if (!(isBusy(paneId) || isHandStarted(paneId)) || !(await isGone(paneId))) return
    if (isBusy(paneId)) {
      prompted.delete(paneId)
      lost.add(paneId)
      onLost(paneId)
    }
    if (isHandStarted(paneId)) onHandStartedGone(paneId)
  }

  return {
    printed(paneId: string): void {
      looks.get(paneId)?.cancel()
      looks.set(
        paneId,
        clock.after(QUIET_MS, () => void look(paneId)),
      )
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
      looks.get(paneId)?.cancel()
      looks.delete(paneId)
      lost.delete(paneId)
      prompted.delete(paneId)
    },
  }
}
