import { basename } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { PlatformDeps, ProcessRow, RunningProcess } from './types.ts'

/** Everything else gets its turn after each of these: reading that many takes about a millisecond. */
const READ_AT_ONCE = 50

/**
 * What `/proc/<pid>/stat` tells. Whoever asks `ps` instead starts a program that reads the same files, and starting one
 * holds up this process for many times as long.
 */
export function readStat(stat: string): (RunningProcess & { ended: boolean; startedAt: string }) | undefined {
  // The program's name stands in brackets and may itself hold spaces and brackets.
  const [opened, closed] = [stat.indexOf('('), stat.lastIndexOf(')')]
  if (opened < 0 || closed < opened) return undefined
  const fields = stat.slice(closed + 2).split(' ')
  const [state, ppid, group, , terminal = '0', foreground] = fields
  return {
    pid: Number.parseInt(stat, 10),
    ppid: Number(ppid),
    group: Number(group),
    terminal: terminal === '0' ? '' : terminal,
    foreground: Number(foreground),
    stopped: state === 'T',
    name: stat.slice(opened + 1, closed),
    // A zombie is still listed.
    ended: state === 'Z',
    startedAt: fields[19] ?? '',
  }
}

export const listedPids = (deps: PlatformDeps): number[] =>
  deps
    .listSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)

/** On Linux: what `take` makes of each process. */
export async function readProcesses<T>(deps: PlatformDeps, take: (process: RunningProcess) => T): Promise<T[]> {
  const found: T[] = []
  for (const [at, pid] of listedPids(deps).entries()) {
    if (at % READ_AT_ONCE === READ_AT_ONCE - 1) await nextTurn()
    const process = readStat(deps.readTextSync(`/proc/${pid}/stat`) ?? '')
    if (process) found.push(take(process))
  }
  return found
}

/** On Linux; '' for the kernel's own threads. */
export const commandLineOf = (deps: PlatformDeps, pid: number): string =>
  (deps.readTextSync(`/proc/${pid}/cmdline`) ?? '').replaceAll('\0', ' ').trim()

const SHELL = /^-?(?:ba|da|z|k|mk|tc|c|fi|a)?sh$|^-?(?:nu|xonsh|elvish|pwsh)$/
export const isShell = (program: string): boolean => SHELL.test(program)

/**
 * What a program may print of all processes. A command line may name thousands of files, and each program of a pane has some
 * kilobytes of environment.
 */
export const ALL_PROCESSES_BYTES = 64 * 1024 * 1024

/** The columns that `parseProcesses` reads. */
export const PROCESS_COLUMNS = 'pid=,ppid=,pgid=,tpgid=,stat=,tty=,comm='

/** The answer of `ps` on macOS. */
export function parseProcesses(output: string): RunningProcess[] {
  const rows = output.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+(-?\d+)\s+(\S+)\s+(\S+)\s+(.+?)\s*$/gm)
  return [...rows].map(([, pid, ppid, group, foreground, state = '', terminal = '', name = '']) => ({
    pid: Number(pid),
    ppid: Number(ppid),
    group: Number(group),
    foreground: Number(foreground),
    stopped: state.startsWith('T'),
    terminal: /^(?:\?+|-)$/.test(terminal) ? '' : terminal,
    name: basename(name),
  }))
}

export function parseProcessRows(output: string): ProcessRow[] {
  const rows = output.matchAll(/^[ \t]*(\d+)[ \t]+(\d+)(?:[ \t]+(.*))?$/gm)
  return [...rows].map(([, pid, ppid, cmd = '']) => ({ pid: Number(pid), ppid: Number(ppid), cmd: cmd.trim() }))
}
