import type { AgentStatus } from '#shared/programs/harness'
import type { Clock } from '../clock.ts'

/** A working program prints every second; after this much silence its process is looked for. */
const QUIET_MS = 3000

export interface LostProgramsDeps {
  clock: Clock
  statusOf(paneId: string): AgentStatus | undefined
  /** The pane's agent program has exited, and only its shell is left. */
  isGone(paneId: string): Promise<boolean>
  /** The program is gone, and its pane still counts as busy. */
  onLost(paneId: string): void
}

/** Finds programs that ended in the middle of a turn, killed or broken: they report nothing, and their last screen stays. */
export function createLostPrograms({ clock, statusOf, isGone, onLost }: LostProgramsDeps) {
  const looks = new Map<string, { cancel(): void }>()
  const lost = new Set<string>()
  const isBusy = (paneId: string) => ['working', 'waiting'].includes(statusOf(paneId) ?? '')

  async function look(paneId: string) {
    looks.delete(paneId)
    if (!isBusy(paneId) || !(await isGone(paneId)) || !isBusy(paneId)) return
    lost.add(paneId)
    onLost(paneId)
  }

  return {
    printed(paneId: string): void {
      looks.get(paneId)?.cancel()
      looks.set(
        paneId,
        clock.after(QUIET_MS, () => void look(paneId)),
      )
    },
    /** Whether the status is read from what a lost program left on the screen. */
    isLeftOver(paneId: string, status: AgentStatus): boolean {
      if (status === 'idle') lost.delete(paneId)
      return lost.has(paneId)
    },
    forget(paneId: string): void {
      looks.get(paneId)?.cancel()
      looks.delete(paneId)
      lost.delete(paneId)
    },
  }
}
