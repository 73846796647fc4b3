import type { PlatformDeps } from './types.ts'

/** Every terminal pane gives its programs this variable with its id … */
const PANE_VARIABLE = 'YELTO_PANE_ID='
/** … and this one with a file of its application: a copied profile has panes with the same ids. */
const APPLICATION_VARIABLE = 'YELTO_CONTROL_FILE='

/** `NAME=value` entries that a process was started with, on Linux; empty for processes of other users. */
export const environmentOf = (deps: PlatformDeps, pid: number): string[] =>
  deps.readTextSync(`/proc/${pid}/environ`)?.split('\0') ?? []

/**
 * Finds what a pane's programs started in sessions of their own: such processes have left the tree and the terminal,
 * and only the pane's id in their environment still tells where they came from. Counts only where `root` is the pane's
 * first process; anything deeper, this process included, merely inherited the id.
 */
export function createStraysLookup(deps: PlatformDeps, parents: ReadonlyMap<number, string>) {
  const panes = new Map<number, string | undefined>()
  const readPane = (pid: number) => {
    const entries = environmentOf(deps, pid)
    const pane = entries.find((entry) => entry.startsWith(PANE_VARIABLE) && entry !== PANE_VARIABLE)
    return pane && `${pane} ${entries.find((entry) => entry.startsWith(APPLICATION_VARIABLE))}`
  }
  const paneOf = (pid: number) => {
    if (!panes.has(pid)) panes.set(pid, readPane(pid))
    return panes.get(pid)
  }
  return (root: number): number[] => {
    const pane = paneOf(root)
    if (!pane) return []
    if ([process.pid, Number(parents.get(root))].some((pid) => paneOf(pid) === pane)) return []
    return [...parents.keys()].filter((pid) => paneOf(pid) === pane)
  }
}

/** Process ids whose listed command and environment hold the marker as a whole word. */
export function markedRows(output: string, marker: string): number[] {
  const rows = [...output.matchAll(/^\s*(\d+)\s+(.*)$/gm)]
  return rows.filter(([, , text]) => ` ${text} `.includes(` ${marker} `)).map(([, pid]) => Number(pid))
}
