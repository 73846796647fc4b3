import type { PlatformDeps } from './types.ts'

/** Every terminal pane gives its programs this variable with an id of its own. */
const PANE_VARIABLE = 'YELTO_PANE_ID='

/** `NAME=value` entries that a process was started with, on Linux; empty for processes of other users. */
export const environmentOf = (deps: PlatformDeps, pid: number): string[] =>
  deps.readTextSync(`/proc/${pid}/environ`)?.split('\0') ?? []

/**
 * What a pane's programs started in sessions of their own: such processes have left the tree and the terminal, and
 * only the pane's id in their environment still tells where they came from. Counts only where `root` is the pane's
 * first process; anything deeper, this process included, merely inherited the id.
 */
export function paneStrays(deps: PlatformDeps, root: number, parents: ReadonlyMap<number, string>): number[] {
  const paneOf = (pid: number) => environmentOf(deps, pid).find((entry) => entry.startsWith(PANE_VARIABLE))
  const pane = paneOf(root)
  if (!pane || pane === PANE_VARIABLE) return []
  if ([process.pid, Number(parents.get(root))].some((pid) => paneOf(pid) === pane)) return []
  return [...parents.keys()].filter((pid) => paneOf(pid) === pane)
}

/** Process ids whose listed command and environment hold the marker as a whole word. */
export function markedRows(output: string, marker: string): number[] {
  const rows = [...output.matchAll(/^\s*(\d+)\s+(.*)$/gm)]
  return rows.filter(([, , text]) => ` ${text} `.includes(` ${marker} `)).map(([, pid]) => Number(pid))
}
