import { descendants } from './process-tree.ts'
import { commandLineOf } from './processes.ts'
import type { PlatformDeps, RunningProcess } from './types.ts'

/** What reads the desktop's keyboard; Java has a way of its own. */
const KEYBOARD_LIBRARY = /\/lib(?:xkbcommon|awt_xawt)\b/
const UNSEEN = /\s--?headless\b/
/** Sessions, unlocked keys and copied text: all terminals of the user share them, whichever was the first to need one. */
const SHARED = /^(?:tmux|screen|zellij|abduco|dtach|gpg-agent|ssh-agent|xclip|xsel|wl-copy)(?::|$)/i

/** By these all programs reach the user's phones, and all terminals their Codex, whichever of them has started it. */
const SHARED_SERVER = /^(?:\S*\/)?(?:adb .*\bfork-server\b|codex app-server .*(?:--managed-daemon|\bpid-update-loop)\b)/

/**
 * The programs among these that serve the user beyond the pane, and all that they run: what all terminals share and, on
 * Linux, what has windows. The browser in which he signed in to an agent and the editor that he opened from a pane have the
 * pane's marks, but hold work of his that has nothing to do with it.
 */
export function lastingPrograms(
  deps: PlatformDeps,
  pids: readonly number[],
  processes: readonly RunningProcess[],
): number[] {
  const hasWindows = (pid: number) =>
    KEYBOARD_LIBRARY.test(deps.readTextSync(`/proc/${pid}/maps`) ?? '') && !UNSEEN.test(commandLineOf(deps, pid))
  const names = new Map(processes.map(({ pid, name }) => [pid, name]))
  const outlasts = (pid: number) =>
    SHARED.test(names.get(pid) ?? '') || SHARED_SERVER.test(commandLineOf(deps, pid)) || hasWindows(pid)
  return pids.filter(outlasts).flatMap((pid) => [pid, ...descendants(pid, processes)])
}
