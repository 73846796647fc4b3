import { type Platform, pickEnv, type ShimTarget } from '#shared/platform'
import { harnessFromCommand } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import { type AgentLaunchSpec, launchArgv } from './launch-command.ts'
import type { LaunchArguments } from './shell-launch.ts'

type Env = Record<string, string>

export interface DirectLaunch {
  file: string
  args: LaunchArguments
  /** what the program's installer script would have set */
  env: Env
}

interface FoundProgram {
  path: string
  shim: ShimTarget | null
}

/** A search walks every folder of the path; a program that was just found is rarely gone. */
const FOUND_MS = 30_000

/** Starts agent programs without a shell, where the system allows it. */
export class DirectLauncher {
  private readonly found = new Map<string, FoundProgram & { at: number }>()

  constructor(
    private readonly platform: Platform,
    private readonly now: () => number = Date.now,
  ) {}

  launch(settings: AppSettings, spec: AgentLaunchSpec, env: Env): DirectLaunch | undefined {
    if (!this.platform.directAgentLaunch) return undefined
    const [command = '', ...args] = launchArgv(settings, spec) ?? catalogEngineArgv(spec) ?? []
    const program = command ? this.find(command, env) : undefined
    if (!program) return undefined
    if (program.shim) return { file: program.shim.bin, args, env: program.shim.env ?? {} }
    const plan = this.platform.spawnPlan(program.path, args, pickEnv(env, 'ComSpec'))
    return { file: plan.bin, args: plan.verbatim ? plan.args.join(' ') : plan.args, env: {} }
  }

  find(command: string, env: Env): FoundProgram | undefined {
    const known = this.found.get(command)
    if (known && this.now() - known.at < FOUND_MS) return known
    const path = this.platform.findExecutable(command, env)
    if (!path) {
      this.found.delete(command)
      return undefined
    }
    const program = { path, shim: this.platform.resolveShim(path), at: this.now() }
    this.found.set(command, program)
    return program
  }
}

/** A custom pane whose whole command is the bare name of a known agent program. */
function catalogEngineArgv({ agent, custom }: AgentLaunchSpec): string[] | undefined {
  const command = custom?.trim() ?? ''
  const engine = agent === 'custom' ? harnessFromCommand(command) : undefined
  return engine && engine !== 'opencode' && command.toLowerCase() === engine ? [command] : undefined
}
