import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { promisify } from 'node:util'
import { instancePath } from '#main/base/platform'
import { platform } from '#shared/platform'

/** Generous for a busy machine: after a time-out the prompt is typed unchecked, perhaps into a shell. */
const PS_MS = 10_000
const SHELL = /^-?(?:ba|da|z|k|mk|tc|c|fi|a)?sh$|^-?(?:nu|xonsh|elvish|pwsh)$/

interface Row {
  pid: number
  parent: number
  terminal: string
  group: number
  /** the foreground process group of its terminal */
  foreground: number
  name: string
}

const ps = async (...args: string[]): Promise<string> => {
  const options = { timeout: PS_MS, maxBuffer: 16 * 1024 * 1024 }
  const { stdout } = await promisify(execFile)('ps', args, options).catch(() => ({ stdout: '' }))
  return stdout
}

function parseRows(table: string): Row[] {
  const rows = table.matchAll(/^\s*(\d+)\s+(\d+)\s+(\S+)\s+(\d+)\s+(-?\d+)\s+(.+?)\s*$/gm)
  return [...rows].map(([, pid, parent, terminal = '', group, foreground, name = '']) => ({
    pid: Number(pid),
    parent: Number(parent),
    terminal,
    group: Number(group),
    foreground: Number(foreground),
    name: basename(name),
  }))
}

/** Shells that read what is typed into their terminal. One that runs a script has its programs in its own group. */
const waitingShells = (rows: readonly Row[]): Row[] =>
  rows
    .filter(({ pid, group, foreground, name }) => pid === group && group === foreground && SHELL.test(name))
    .filter((shell) => !rows.some(({ pid, group }) => group === shell.pid && pid !== shell.pid))

/** Options of shells that take the next word. */
const TAKES_WORD = /^(?:--(?:rcfile|init-file|init-command)|-C|[-+]o|[-+]O)$/

/** Whether a shell's command line names a script or a command, which reads its input as any other program does. */
export function runsScript(commandLine: string): boolean {
  const words = commandLine.trim().split(/\s+/).slice(1)
  const own = words.filter((_, at) => !TAKES_WORD.test(words[at - 1] ?? ''))
  return own.some((word) => !/^[-+]/.test(word) || /^-[a-z]*c$/.test(word))
}

/** The process that opened the terminal in which another runs. */
function terminalOwner(rows: readonly Row[], { parent, terminal }: Row): number {
  const above = rows.find(({ pid }) => pid === parent)
  return above?.terminal === terminal ? terminalOwner(rows, above) : parent
}

/** The panes of a copied profile have the same ids: only `YELTO_CONTROL_FILE` tells them apart. */
async function belongsTo(pid: number, paneId: string): Promise<boolean> {
  const marks = [`YELTO_PANE_ID=${paneId}`, `YELTO_CONTROL_FILE=${instancePath('control.json')}`]
  const [environment, gap] = platform.isMac
    ? [(await ps('-E', '-ww', '-o', 'command=', '-p', String(pid))).trimEnd(), ' ']
    : [await readFile(`/proc/${pid}/environ`, 'utf8').catch(() => ''), '\0']
  return marks.every((mark) => `${gap}${environment}${gap}`.includes(`${gap}${mark}${gap}`))
}

/**
 * Whether a shell reads what is typed into the pane. A pane outlives its agent program as a shell, which would run
 * a prompt line by line as commands. On Windows a pane ends with its agent.
 */
export async function shellTakesInput(paneId: string): Promise<boolean> {
  if (platform.isWindows) return false
  const rows = parseRows(await ps('-A', '-o', 'pid=,ppid=,tty=,pgid=,tpgid=,comm='))
  const takesInput = waitingShells(rows).map(async (shell) => {
    // An agent may keep a shell in a terminal of its own.
    if (!(await belongsTo(shell.pid, paneId)) || (await belongsTo(terminalOwner(rows, shell), paneId))) return false
    return !runsScript(await platform.processCommandLine(shell.pid))
  })
  return (await Promise.all(takesInput)).includes(true)
}
