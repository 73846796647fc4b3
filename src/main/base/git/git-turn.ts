import { setTimeout as pause } from 'node:timers/promises'
import { isGitLocked } from './process.ts'
import { GitBusyError, withGitWrite } from './write-lock.ts'

/** The other process may check out a large project, and the project's hooks may install its packages. */
const TURN_MS = 120_000
/** The user's own git, or his editor's, lets go of the project within moments. */
const UNLOCK_MS = 20_000
const TRY_EVERY_MS = 200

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
