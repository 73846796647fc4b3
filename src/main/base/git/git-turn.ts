import { setTimeout as pause } from 'node:timers/promises'
import { GitBusyError, withGitWrite } from './write-lock.ts'

/** Longer than any write of the other process, except for hooks that build the project. */
const PATIENCE_MS = 20_000
const TRY_EVERY_MS = 200

/**
 * Like `withGitWrite`, but waits for the other process: a task in the background must not stop because the user commits
 * something at that moment, nor may a pane go without its copy because a task is being merged.
 */
export async function withGitTurn<T>(root: string, operation: (repo: string) => Promise<T>): Promise<T> {
  const deadline = Date.now() + PATIENCE_MS
  for (;;) {
    try {
      return await withGitWrite(root, operation)
    } catch (error) {
      if (!(error instanceof GitBusyError) || Date.now() > deadline) throw error
      await pause(TRY_EVERY_MS)
    }
  }
}
