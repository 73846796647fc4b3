import { realpath } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { platform } from '#shared/platform'
import { isGitLocked } from './process.ts'
import { GitBusyError, withGitWrite } from './write-lock.ts'

/** The other process may check out a large project, and the project's hooks may install its packages. */
const TURN_MS = 120_000
/** The user's own git, or his editor's, lets go of the project within moments. */
const UNLOCK_MS = 20_000
const TRY_EVERY_MS = 200
/** They may check all types of a project, or run its tests. */
const HOOKS_MS = 120_000

/** Repeats the step while it fails for a reason that passes, up to this long after the first failure. */
async function patiently<T>(
  step: () => Promise<T>,
  passes: (error: unknown) => boolean,
  longestMs: number,
): Promise<T> {
  let deadline = Number.POSITIVE_INFINITY
  for (;;) {
    try {
      return await step()
    } catch (error) {
      if (!passes(error) || Date.now() > deadline) throw error
      deadline = Math.min(deadline, Date.now() + longestMs)
      await pause(TRY_EVERY_MS)
    }
  }
}

/**
 * Like `withGitWrite`, but waits for the other process: a task in the background must not stop because the user commits
 * something at that moment, nor may a pane go without its copy because a task is being merged.
 */
export const withGitTurn = <T>(root: string, operation: (repo: string) => Promise<T>): Promise<T> =>
  patiently(
    () => withGitWrite(root, operation),
    (error) => error instanceof GitBusyError,
    TURN_MS,
  )

/**
 * Waits while another git, such as the user's own or his editor's, has the project. That one may change it, so the step must
 * look at everything again each time.
 */
export const whenUnlocked = <T>(step: () => Promise<T>): Promise<T> => patiently(step, isGitLocked, UNLOCK_MS)

/** Whether hooks check what somebody commits in the folder. On Windows nobody knows where a git works. */
async function isCommitChecked(folder: string): Promise<boolean> {
  const { runningProcesses, processCommandLine, workingFolder } = platform
  const processes = (await runningProcesses?.()) ?? []
  for (const { pid, name } of processes) {
    if (name !== 'git' || !/ commit(?: |$)/.test(await processCommandLine(pid))) continue
    if ((await workingFolder?.(pid)) !== folder) continue
    const below = processes.filter(({ ppid }) => ppid === pid)
    const running = await Promise.all(below.map((each) => processCommandLine(each.pid)))
    // Its text may stay open in an editor for hours.
    if (running.length > 0 && !running.some((line) => line.includes('COMMIT_EDITMSG'))) return true
  }
  return false
}

/**
 * Like `whenUnlocked`, for a step that moves the branch of the user's own folder. While hooks check his commit git holds no
 * lock, and yet fails when the branch has moved; and `pre-commit` has taken his loose edits out of the files until it ends.
 */
export async function whenCommitted<T>(folder: string, step: () => Promise<T>): Promise<T> {
  const place = await realpath(folder).catch(() => folder)
  const deadline = Date.now() + HOOKS_MS
  while (Date.now() < deadline && (await isCommitChecked(place))) await pause(TRY_EVERY_MS)
  return whenUnlocked(step)
}
