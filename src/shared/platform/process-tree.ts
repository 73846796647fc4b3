import type { ProcessRow } from './types.ts'

/** Lines of a process id and one more column. */
export function parseColumns(output: string): Map<number, string> {
  const rows = output.matchAll(/^\s*(\d+)\s+(\S+)\s*$/gm)
  return new Map([...rows].map(([, pid, value]) => [Number(pid), value ?? '']))
}

export function parseProcessRows(output: string): ProcessRow[] {
  const rows = output.matchAll(/^[ \t]*(\d+)[ \t]+(\d+)(?:[ \t]+(.*))?$/gm)
  return [...rows].map(([, pid, ppid, cmd = '']) => ({ pid: Number(pid), ppid: Number(ppid), cmd: cmd.trim() }))
}

/** Everything below the root, each once; a table read while processes come and go may hold a cycle. */
export function descendants(root: number, parents: ReadonlyMap<number, string>): number[] {
  const children = new Map<number, number[]>()
  for (const [pid, parent] of parents) {
    const ppid = Number(parent)
    if (pid !== ppid) children.set(ppid, [...(children.get(ppid) ?? []), pid])
  }
  const found = new Set([root])
  for (const pid of found) for (const child of children.get(pid) ?? []) found.add(child)
  found.delete(root)
  return [...found]
}

/** Processes on the root's terminal, unless it has none or shares ours. */
export function terminalMates(root: number, self: number, terminals: ReadonlyMap<number, string>): number[] {
  const terminal = terminals.get(root)
  if (!terminal || /^(?:\?+|-)$/.test(terminal) || terminal === terminals.get(self)) return []
  return [...terminals.keys()].filter((pid) => terminals.get(pid) === terminal)
}
