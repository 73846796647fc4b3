import { dirname, join } from 'node:path'
import type { PlatformDeps, RunningProcess } from './types.ts'

/**
 * Each start of a pane's program has a value of its own in this variable. The pane's id would not do: a late daemon and
 * the main process may both run the same pane, and a copied profile has panes with the same ids.
 */
export const SPAWN_MARK = 'YELTO_SPAWN_ID'

/**
 * Holds the number of a pane's first process on Windows and macOS: of a program that comes with the system, as shells do,
 * they show nobody the environment, which names the pane.
 */
export const firstProcessFile = (controlFile: string, paneId: string): string =>
  join(dirname(controlFile), 'pane-processes', paneId)

/** `NAME=value` entries that a process was started with, on Linux; empty for processes of other users. */
export const environmentOf = (deps: PlatformDeps, pid: number): string[] =>
  deps.readTextSync(`/proc/${pid}/environ`)?.split('\0') ?? []

/**
 * Finds what a pane's programs started in sessions of their own: such processes have left the tree and the terminal,
 * and only the spawn mark in their environment still tells where they came from. Counts only where `root` is the pane's
 * first process; anything deeper, this process included, merely inherited the mark.
 */
export function createStraysLookup(deps: PlatformDeps, processes: readonly RunningProcess[]) {
  const marks = new Map<number, string | undefined>()
  const readMark = (pid: number) => environmentOf(deps, pid).find((entry) => entry.startsWith(`${SPAWN_MARK}=`))
  const markOf = (pid: number) => {
    if (!marks.has(pid)) marks.set(pid, readMark(pid))
    return marks.get(pid)
  }
  return (root: number): number[] => {
    const mark = markOf(root)
    if (!mark) return []
    const parent = processes.find(({ pid }) => pid === root)?.ppid ?? 0
    if ([process.pid, parent].some((pid) => markOf(pid) === mark)) return []
    return processes.filter(({ pid }) => markOf(pid) === mark).map(({ pid }) => pid)
  }
}

/** By process id: its listed command and environment, between blanks. */
export const environmentRows = (output: string): Map<number, string> =>
  new Map(Array.from(output.matchAll(/^\s*(\d+)\s+(.*)$/gm), ([, pid, text]) => [Number(pid), ` ${text} `]))

/** Process ids whose listed command and environment hold the marker as a whole word. */
export const markedRows = (rows: ReadonlyMap<number, string>, marker: string): number[] =>
  [...rows].filter(([, text]) => text.includes(` ${marker} `)).map(([pid]) => pid)
