import type { RunningProcess } from './types.ts'

type Parent = Pick<RunningProcess, 'pid' | 'ppid'>
type InTerminal = Pick<RunningProcess, 'pid' | 'terminal'>

/** Everything below the root, each once; a table read while processes come and go may hold a cycle. */
export function descendants(root: number, processes: readonly Parent[]): number[] {
  const children = new Map<number, number[]>()
  for (const { pid, ppid } of processes) {
    if (pid !== ppid) children.set(ppid, [...(children.get(ppid) ?? []), pid])
  }
  const found = new Set([root])
  for (const pid of found) for (const child of children.get(pid) ?? []) found.add(child)
  found.delete(root)
  return [...found]
}

/** Processes on the root's terminal, unless it has none or shares ours. */
export function terminalMates(root: number, self: number, processes: readonly InTerminal[]): number[] {
  const terminalOf = (wanted: number) => processes.find(({ pid }) => pid === wanted)?.terminal
  const shared = terminalOf(root)
  if (!shared || shared === terminalOf(self)) return []
  return processes.filter(({ terminal }) => terminal === shared).map(({ pid }) => pid)
}
