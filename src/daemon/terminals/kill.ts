import { settledWithin } from '#shared/base'
import { platform } from '#shared/platform'
import type { PtyProcess } from './spec.ts'

/** The application's quit waits no longer for the trees of its panes. */
export const KILL_DEADLINE_MS = 1500

/** Kills a pane's program with everything it started, then closes its terminal. */
export async function killPtyTree(process: PtyProcess): Promise<void> {
  if (needsTreeKill(process)) await platform.killProcessTree(process.pid)
  close(process)
}

/** Ends the programs of many panes with one call to the system, which is waited for no longer than the deadline. */
export async function killPtyTrees(processes: readonly PtyProcess[], deadlineMs = KILL_DEADLINE_MS): Promise<void> {
  const trees = processes.filter(needsTreeKill)
  for (const process of processes) if (!trees.includes(process)) close(process)
  if (trees.length === 0) return
  await settledWithin(platform.killProcessTrees(trees.map((process) => process.pid)), deadlineMs)
  for (const process of trees) close(process)
}

const needsTreeKill = ({ pid }: PtyProcess): boolean => pid > 0

function close(process: PtyProcess): void {
  try {
    process.kill()
  } catch {} // it ended meanwhile
}
