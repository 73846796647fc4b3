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
/** Hooks may check all types of a project. An agent's release has to end before the agent gives up its command. */
const COMMIT_MS = 90_000
/** Each look is at all processes of the machine. */
const LOOK_EVERY_MS = 1000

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

/**
 * The commits that somebody is making in the folder, by their processes: hooks check them, or he writes their text. On Windows
 * nobody knows where a git works.
 */
async function commitsIn(folder: string): Promise<number[]> {
  const { runningProcesses, processCommandLine, workingFolder } = platform
  const found: number[] = []
  for (const { pid, name } of (await runningProcesses?.()) ?? []) {
    if (name !== 'git' || !/ commit(?: |$)/.test(await processCommandLine(pid))) continue
    if ((await workingFolder?.(pid)) === folder) found.push(pid)
  }
  return found
}

/**
 * By folder and longest wait, since when something waits for the commits under way there: one that hangs, or whose text stays open
 * for hours, holds up no second step of the kind.
 */
const waitedFor = new Map<string, ReadonlyMap<number, number>>()

/** Whether somebody is making a commit in the folder that a step should wait for, up to this long in all. */
export async function isCommitting(folder: string, longestMs = COMMIT_MS): Promise<boolean> {
  const place = await realpath(folder).catch(() => folder)
  const commits = await commitsIn(place)
  const kind = `${longestMs} ${place}`
  const [now, before] = [Date.now(), waitedFor.get(kind)]
  const since = new Map(commits.map((commit) => [commit, before?.get(commit) ?? now]))
  waitedFor.set(kind, since)
  return [...since.values()].some((begun) => now < begun + longestMs)
}

/**
 * Before a step that moves the branch of the user's own folder. While he writes the text of his commit, or hooks check it, git
 * holds no lock, and yet fails when the branch has moved: his text is lost with the next commit. And `pre-commit` has taken his
 * loose edits out of the files until it ends.
 */
export async function untilCommitted(folder: string, longestMs?: number, signal?: AbortSignal): Promise<void> {
  while (await isCommitting(folder, longestMs)) await pause(LOOK_EVERY_MS, undefined, { signal })
}
