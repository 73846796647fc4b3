import { lastingPrograms, type ProgramSigns, signsOnLinux } from './lasting-programs.ts'
import { environmentOf } from './process-marks.ts'
import { descendants } from './process-tree.ts'
import { commandLineOf, readProcesses } from './processes.ts'
import type { PlatformDeps, RunningProcess } from './types.ts'

/**
 * What OpenCode, shells, browsers, git, gpg, ssh and build tools keep ready for their next use, and would start anew. Chrome's
 * tool server has what counts its use in a session of its own.
 */
export const KEPT_READY = new RegExp(
  [
    '^(?:gitstatusd|chrom(?:e|ium)|headless_shell|firefox|crashpad|dirmngr|keyboxd|dbus-|watchman|sccache)',
    String.raw`\bcredential-cache--daemon\b`,
    String.raw`\bopencode(?:\.exe)? serve --(?:stdio|service)\b`,
    String.raw`\b(?:GradleDaemon|KotlinCompileDaemon|VBCSCompiler|nodeReuse:true)\b`,
    String.raw`/nx/\S*daemon/`,
    String.raw`/chrome-devtools-mcp/\S*/watchdog/`,
    String.raw`\bturbo --skip-infer daemon\b`,
    String.raw`^ssh .*\[mux\]$`,
  ].join('|'),
)

/** What such a program has started for itself, unlike the commands of agents that the server of OpenCode 2 runs too. */
export function startedForItself(
  { isCommandOfOpenCode }: ProgramSigns,
  pid: number,
  processes: readonly RunningProcess[],
): number[] {
  const below = descendants(pid, processes)
  // What a command has started counts as one too, such as a build tool's daemon and all that this runs.
  return isCommandOfOpenCode(pid) ? below : below.filter((each) => !isCommandOfOpenCode(each))
}

/** On Linux: all processes, with the environments in which they were started. */
export const lookAtAll = (deps: PlatformDeps) =>
  readProcesses(deps, (process) => ({ ...process, environment: environmentOf(deps, process.pid) }))

/** On Linux: see `Platform.backgroundJobs`. */
export function backgroundJobs(
  deps: PlatformDeps,
  marks: readonly string[],
  processes: Awaited<ReturnType<typeof lookAtAll>>,
): RunningProcess[] {
  const ofPane = processes.filter(({ environment }) => marks.every((mark) => environment.includes(mark)))
  const marked = new Set(ofPane.map(({ pid }) => pid))
  const signs = signsOnLinux(deps)
  const first = ofPane.find(
    ({ pid, ppid, group, terminal }) => terminal && pid === group && !marked.has(ppid) && !signs.hasWindows(ppid),
  )
  const below = new Set(first && descendants(first.pid, processes))
  const jobs = ofPane.filter(({ pid, ppid, group, foreground, terminal, name }) => {
    if (pid === first?.pid) return false
    if (!below.has(pid) || terminal !== first?.terminal) return true
    // Zsh keeps helpers of its prompt there.
    return ppid === first?.pid && group !== foreground && name !== 'zsh'
  })
  const away = jobs.map(({ pid }) => pid).filter((pid) => !below.has(pid))
  const ready = jobs.filter(({ pid, name }) => KEPT_READY.test(`${name} ${commandLineOf(deps, pid)}`))
  const others = new Set([
    ...lastingPrograms(signs, away, processes),
    ...ready.flatMap(({ pid }) => [pid, ...startedForItself(signs, pid, processes)]),
  ])
  return jobs.filter(({ pid }) => !others.has(pid))
}
