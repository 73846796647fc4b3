import { descendants } from './process-tree.ts'
import { commandLineOf } from './processes.ts'
import type { PlatformDeps, RunningProcess } from './types.ts'

/** What reads the desktop's keyboard; Java has a way of its own. */
const KEYBOARD_LIBRARY = /\/lib(?:xkbcommon|awt_xawt)\b/
const UNSEEN = /\s--?headless\b/

/**
 * On Linux: the programs with windows among these, and all that they run. The browser in which the user signed in to an
 * agent and the editor that he opened from a pane have the pane's marks, but hold work of his that has nothing to do
 * with it.
 */
export function desktopPrograms(
  deps: PlatformDeps,
  pids: readonly number[],
  processes: readonly RunningProcess[],
): number[] {
  const hasWindows = (pid: number) =>
    KEYBOARD_LIBRARY.test(deps.readTextSync(`/proc/${pid}/maps`) ?? '') && !UNSEEN.test(commandLineOf(deps, pid))
  return pids.filter(hasWindows).flatMap((pid) => [pid, ...descendants(pid, processes)])
}
