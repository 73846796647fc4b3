import { platform } from '#shared/platform'

type Env = Record<string, string | undefined>

export interface ProgramLaunch {
  file: string
  args: readonly string[]
  /** `file` is a whole command line for the system's shell */
  shell: boolean
  /** for Windows: the arguments are quoted already */
  verbatim: boolean
  env?: Record<string, string>
}

/** How the user's command for an agent program is started with these arguments. */
export function programLaunch(command: string, args: string, env: Env): ProgramLaunch {
  const name = command.trim()
  const path = /\s/.test(name) ? null : platform.findExecutable(name, env)
  // A command with arguments of its own, or an alias that only the shell may know.
  if (!path) return { file: `${name} ${args}`, args: [], shell: true, verbatim: false }
  const list = args.split(/\s+/)
  const shim = platform.resolveShim(path)
  if (shim) return { file: shim.bin, args: list, shell: false, verbatim: false, env: shim.env }
  const plan = platform.spawnPlan(path, list)
  return { file: plan.bin, args: plan.args, shell: false, verbatim: plan.verbatim }
}

/** Codex as a program that answers requests: one JSON message a line. */
export const codexAppServerLaunch = (command: string, env: Env = process.env): ProgramLaunch =>
  programLaunch(command.trim() || 'codex', 'app-server', env)
