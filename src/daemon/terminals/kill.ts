import { setTimeout as pause } from 'node:timers/promises'
import { settledWithin, sharedRun } from '#shared/base'
import { platform } from '#shared/platform'
import type { PtyProcess } from './spec.ts'

/** The application's quit waits no longer for the trees of its panes. */
export const KILL_DEADLINE_MS = 1500

/** Claude Code needs 0.7 s to end by itself, and the time of a quit has to do for the kill too. */
const FAREWELL_MS = 900
const FAREWELL_POLL_MS = 25

/** Kills a pane's program with everything it started, then closes its terminal. */
export async function killPtyTree(process: PtyProcess): Promise<void> {
  if (process.isStarting()) await farewell(process)
  if (needsTreeKill(process)) await platform.killProcessTree(process.pid, process.keepsHistory)
  close(process)
}

/** Ends the programs of many panes with one call to the system, which is waited for no longer than the deadline. */
export async function killPtyTrees(processes: readonly PtyProcess[], deadlineMs = KILL_DEADLINE_MS): Promise<void> {
  const trees = processes.filter(needsTreeKill)
  for (const process of processes) if (!trees.includes(process)) close(process)
  if (trees.length === 0) return
  const kill = async () => {
    await Promise.all(trees.map((process) => process.isStarting() && farewell(process)))
    await platform.killProcessTrees(
      trees.map(({ pid }) => pid),
      trees.flatMap(({ pid, keepsHistory }) => (keepsHistory ? pid : [])),
    )
  }
  await settledWithin(kill(), deadlineMs)
  for (const process of trees) close(process)
}

/** One look does for all panes that end at once. */
const lookAtProcesses = sharedRun(async () => (await platform.runningProcesses?.()) ?? [])

const farewell = ({ pid }: PtyProcess): Promise<void> => settledWithin(askToEnd(pid), FAREWELL_MS)

/** Lets the program end that a pane's shell runs in the foreground. The shell stays: by it the kill finds all the rest. */
async function askToEnd(shellPid: number): Promise<void> {
  const until = performance.now() + FAREWELL_MS
  const processes = await lookAtProcesses()
  // The kill is under way, and the numbers may belong to other programs by now.
  if (performance.now() >= until) return
  const { group, foreground = 0 } = processes.find(({ pid }) => pid === shellPid) ?? {}
  // Nothing has been started yet, or it has ended.
  if (foreground <= 1 || foreground === group) return
  const reaches = (signal: 'SIGTERM' | 0) => {
    try {
      return process.kill(-foreground, signal)
    } catch {
      return false
    }
  }
  if (!reaches('SIGTERM')) return
  while (reaches(0) && performance.now() < until) await pause(FAREWELL_POLL_MS)
}

const needsTreeKill = ({ pid }: PtyProcess): boolean => pid > 0

function close(process: PtyProcess): void {
  try {
    process.kill()
  } catch {} // it ended meanwhile
}
