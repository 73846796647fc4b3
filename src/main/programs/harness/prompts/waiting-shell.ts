import { readFile, stat } from 'node:fs/promises'
import { win32 } from 'node:path'
import { instancePath } from '#main/base/platform'
import { createPacer } from '#main/base/timing'
import { sharedRun } from '#shared/base'
import {
  descendants,
  firstProcessFile,
  isShell,
  markedComputing,
  type ProcessRow,
  platform,
  type RunningProcess,
} from '#shared/platform'
import { isShellPane } from '../pane-harness.ts'
import { outlivesCommand } from '../shell-launch.ts'

/** A program that only shows something, and holds no work that would end with it. */
export const isViewer = (program: string): boolean =>
  /^(?:less|more|most|pager|man|info|bat|delta|journalctl|tail|h?top|btop)$/.test(program)

/** Shells that read what is typed into their terminal. One that runs a script has its programs in its own group. */
const waitingShells = (rows: readonly RunningProcess[]): RunningProcess[] =>
  rows
    .filter(({ pid, group, foreground, name }) => pid === group && group === foreground && isShell(name))
    .filter((shell) => !rows.some(({ pid, group }) => group === shell.pid && pid !== shell.pid))

/** Options of shells that take the next word. */
const TAKES_WORD = /^(?:--(?:rcfile|init-file|init-command)|-C|[-+]o|[-+]O)$/

/** Whether a shell's command line names a script or a command, which reads its input as any other program does. */
export function runsScript(commandLine: string): boolean {
  const words = commandLine.trim().split(/\s+/).slice(1)
  const own = words.filter((_, at) => !TAKES_WORD.test(words[at - 1] ?? ''))
  return own.some((word) => !/^[-+]/.test(word) || /^-[a-z]*c$/.test(word))
}

/** The first process of the terminal in which another runs. */
function firstOf(rows: readonly RunningProcess[], process: RunningProcess): RunningProcess {
  const above = rows.find(({ pid }) => pid === process.ppid)
  return above?.terminal === process.terminal ? firstOf(rows, above) : process
}

/** Whether a program in the shell's terminal goes on later: one that was halted there, or that has opened the shell. */
function standsInForProgram(rows: readonly RunningProcess[], shell: RunningProcess): boolean {
  if (rows.some(({ terminal, stopped }) => stopped && terminal === shell.terminal)) return true
  const above = rows.find(({ pid }) => pid === shell.ppid)
  if (above?.terminal !== shell.terminal) return false
  return !isShell(above.name) || standsInForProgram(rows, above)
}

/** There on Windows and macOS alone. */
export const firstProcessNote = (paneId: string): string => firstProcessFile(instancePath('control.json'), paneId)

const firstProcessOf = (paneId: string): Promise<number> =>
  readFile(firstProcessNote(paneId), 'utf8').then(Number, () => 0)

/**
 * In the environment of all that runs in the pane. The panes of a copied profile have the same ids: only `YELTO_CONTROL_FILE`
 * tells them apart.
 */
export const marksOf = (paneId: string): string[] => [
  `YELTO_PANE_ID=${paneId}`,
  `YELTO_CONTROL_FILE=${instancePath('control.json')}`,
]

const belongsTo = async (pid: number, paneId: string): Promise<boolean> =>
  (platform.isMac && (await firstProcessOf(paneId)) === pid) ||
  (await platform.hasEnvironment?.(pid, marksOf(paneId))) === true

/** Which of the programs, rows of the table, were not started in the pane. */
export async function startedElsewhere(
  paneId: string,
  programs: readonly ProcessRow[],
  table: readonly ProcessRow[],
): Promise<ReadonlySet<number>> {
  const first = await firstProcessOf(paneId)
  const below = new Set(first > 0 ? [first, ...descendants(first, table)] : [])
  const pids = programs.map(({ pid }) => pid)
  const isOwn = await Promise.all(pids.map((pid) => below.has(pid) || belongsTo(pid, paneId)))
  return new Set(pids.filter((_, at) => !isOwn[at]))
}

/**
 * An agent may keep a shell in a terminal of its own. What runs as another user, as by sudo, shows nobody its environment, but
 * the first process of its terminal does. An editor whose window was opened from the pane gives its own terminals the same
 * environment.
 */
async function isInOwnTerminal(rows: readonly RunningProcess[], process: RunningProcess, paneId: string) {
  const first = firstOf(rows, process)
  const isPanes = (await belongsTo(process.pid, paneId)) || (first !== process && (await belongsTo(first.pid, paneId)))
  return isPanes && !(await belongsTo(first.ppid, paneId)) && !(await platform.hasWindows?.(first.ppid))
}

/**
 * Those of the panes in which a shell that `counts` reads what is typed; nothing when the system did not tell what runs, as `ps`
 * on a busy Mac. None on Windows, where a look takes too long to be had every few seconds.
 */
async function panesAtShell(
  paneIds: readonly string[],
  counts: (rows: readonly RunningProcess[], shell: RunningProcess) => boolean = () => true,
): Promise<string[] | undefined> {
  const { runningProcesses, processCommandLine } = platform
  if (!runningProcesses || paneIds.length === 0) return []
  const rows = await runningProcesses()
  if (rows.length === 0) return undefined
  const shells = waitingShells(rows).filter((shell) => counts(rows, shell))
  const pacer = createPacer()

  async function takesInput(paneId: string): Promise<boolean> {
    for (const shell of shells) {
      // Each question reads files at once, and there are as many as panes times shells.
      if (pacer.due()) await pacer.rest()
      if (!(await isInOwnTerminal(rows, shell, paneId))) continue
      if (!runsScript(await processCommandLine(shell.pid))) return true
    }
    return false
  }
  const found = await Promise.all(paneIds.map(takesInput))
  return paneIds.filter((_, at) => found[at])
}

/** Those of the panes whose programs have ended, so that only their shells are left. */
export const panesLeftToShell = async (paneIds: readonly string[]): Promise<string[]> =>
  (await panesAtShell(paneIds, (rows, shell) => !standsInForProgram(rows, shell))) ?? []

/**
 * A pane outlives its agent program as a shell, which would run a prompt line by line as commands. Nothing when that can't be
 * told now.
 */
export const shellTakesInput = async (paneId: string): Promise<boolean | undefined> =>
  platform.isWindows ? hasOutlivedAgent(paneId) : (await panesAtShell([paneId]))?.includes(paneId)

/** One look does for all panes of a workspace. */
const lookAtProcesses = sharedRun(async () => (await platform.runningProcesses?.()) ?? [])

/** Whether the process reads what is typed into the pane. On Windows none does that the pane was not started with. */
export async function holdsPane(pid: number, paneId: string): Promise<boolean> {
  const rows = await lookAtProcesses()
  const process = rows.find((row) => row.pid === pid)
  return process?.group === process?.foreground && !!process?.terminal && isInOwnTerminal(rows, process, paneId)
}

/**
 * The name of what the pane's agent has left computing, such as a training, in whichever folder; '' for nothing, and where nobody
 * can tell. The agent itself may compute too: it has the pane's terminal, and its commands don't.
 */
export async function computingInPane(paneId: string): Promise<string> {
  const programs = await markedComputing('/', marksOf(paneId)).catch(() => [])
  const areAgent = await Promise.all(programs.map(({ pid }) => holdsPane(pid, paneId)))
  return programs.find((_, at) => !areAgent[at])?.name ?? ''
}

/** The program that has the pane's terminal, then what it has started there; none where that can't be told. */
export async function programsInFront(paneId: string): Promise<number[]> {
  const rows = await lookAtProcesses()
  for (const row of rows) {
    const { pid, group, foreground, terminal } = row
    if (!terminal || pid !== group || group !== foreground || !(await isInOwnTerminal(rows, row, paneId))) continue
    return [pid, ...rows.flatMap((other) => (other.group === pid && other.pid !== pid ? other.pid : []))]
  }
  return []
}

/** Where that program works, such as the pane's shell after `cd`; '' where that can't be told. */
export async function folderInPane(paneId: string): Promise<string> {
  const [pid] = await programsInFront(paneId)
  return (pid && (await platform.workingFolder?.(pid))) || ''
}

const lookAtTable = sharedRun(() => platform.processTable())

/** The program of a command line of Windows, and its arguments; '' for one that hides them. */
function programIn(commandLine: string): [name: string, args: string] {
  const [written = '', quoted, bare = ''] = /^(?:"([^"]+)"|(\S+))/.exec(commandLine) ?? []
  return [win32.parse(quoted ?? bare).name, commandLine.slice(written.length)]
}

/** The programs that run below a process of Windows. */
function namesBelow(pid: number, rows: readonly ProcessRow[]): string[] {
  const below = new Set(descendants(pid, rows))
  return rows.filter((row) => below.has(row.pid)).map(({ cmd }) => programIn(cmd)[0])
}

/** A shell may read long start files before it starts the agent. */
const SHELL_BEGINS_MS = 15_000

/** By pane: when its program was started, if the pane ends with that. Such a one needs no second look. */
const endsWithProgram = new Map<string, number>()

/**
 * On Windows an agent is mostly its pane's first process. Another one was started by a shell, which then has the input. Where the
 * system lists no processes, as some companies forbid it, agents still get their prompts.
 */
async function hasOutlivedAgent(paneId: string): Promise<boolean> {
  const { mtimeMs: startedAt } = await stat(firstProcessNote(paneId)).catch(() => ({ mtimeMs: Number.NaN }))
  const isDue = Date.now() - startedAt > SHELL_BEGINS_MS
  if (!isDue || endsWithProgram.get(paneId) === startedAt) return false
  const pid = await firstProcessOf(paneId)
  const rows = (await lookAtTable()) ?? []
  const first = rows.find((row) => row.pid === pid)
  if (!first) return false
  const [shell, args] = programIn(first.cmd)
  // Into any other shell, such as Git Bash, the agent's command was typed.
  const takesCommands = !isShellPane(paneId) && isShell(shell) && !runsScript(shell + args)
  if (outlivesCommand(first.cmd) || takesCommands) {
    // Git Bash begins as one that starts another.
    return namesBelow(pid, rows).every((name) => name === shell || /^conhost$/i.test(name))
  }
  endsWithProgram.set(paneId, startedAt)
  return false
}

/** Parts of a console of Windows, besides the other shells. */
const CONSOLE_PART = /^(?:conhost|cmd|powershell)$/i

/**
 * Windows does not tell who has the terminal. Whatever the shell has started would end with it. Shells don't count: Git Bash
 * begins as one that starts another.
 */
async function startedByShell(shell: number): Promise<string | undefined> {
  const rows = shell > 0 ? await lookAtTable() : []
  if (!rows) return undefined
  return namesBelow(shell, rows).find((name) => name && !CONSOLE_PART.test(name) && !isShell(name)) ?? ''
}

/**
 * The program that the user runs in the pane's shell now; '' while the shell waits for a command, and while the pane's own
 * `agent` has the terminal. Nothing when the system did not tell what runs: it may be work that must not end unasked.
 */
export async function programInShell(paneId: string, agent?: string): Promise<string | undefined> {
  // There a pane mostly ends with its agent, whose own programs look like the user's.
  if (platform.isWindows) return agent ? '' : startedByShell(await firstProcessOf(paneId))
  const rows = await lookAtProcesses()
  if (rows.length === 0) return undefined
  /** By group: the process that began it, or another one when that has ended. */
  const foremost = new Map<number, RunningProcess>()
  for (const row of rows) {
    const { pid, group, foreground, terminal } = row
    if (terminal && group === foreground && (pid === group || !foremost.has(group))) foremost.set(group, row)
  }
  const waiting = waitingShells(rows)
  // The program itself, or the script that an interpreter runs: the user's own may name the agent in its arguments.
  const namesAgent = new RegExp(
    `^(?:\\S*(?:node|bun|deno|sh|python[\\d.]*)(?:\\s+-\\S+)*\\s+)?\\S*${agent}[^\\s./]*(?:\\.exe|\\.[cm]?js)?(?:\\s|$)`,
  )
  /** A script may have started the agent, whose own command line names it, or the pane. */
  async function isAgents({ group }: RunningProcess): Promise<boolean> {
    if (!agent) return false
    const members = rows.filter((row) => row.group === group)
    const commandLines = await Promise.all(members.map(({ pid }) => platform.processCommandLine(pid)))
    return commandLines.some((line) => namesAgent.test(line) || line.includes(paneId))
  }
  /** Git often only waits for the viewer of its output. */
  const nameOf = ({ name, group }: RunningProcess): string =>
    (name === 'git' && rows.find((row) => row.group === group && isViewer(row.name))?.name) || name
  const names = await Promise.all(
    [...foremost.values()].map(async (process) => {
      const isOwnShell = firstOf(rows, process).group === process.group
      if (isOwnShell || !(await isInOwnTerminal(rows, process, paneId)) || (await isAgents(process))) return ''
      const waits = waiting.includes(process) && !runsScript(await platform.processCommandLine(process.pid))
      return waits ? '' : nameOf(process)
    }),
  )
  return names.find(Boolean) ?? ''
}
