import type { Platform } from '#shared/platform'

export interface CommandPlan {
  bin: string
  args: string[]
  /** in a process group of its own */
  detached: boolean
  /** The arguments are quoted already. */
  verbatim?: boolean
}

const STOP_AT_ERROR = "$ErrorActionPreference='Stop'"
/** A failed program doesn't stop the shell by itself. */
const STOP_AT_EXIT_CODE = 'if ($LASTEXITCODE) { exit $LASTEXITCODE }'
const POWERSHELL_OPTIONS = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command']

/** How the system's shell runs a command of the project, which may have several lines. */
export function projectCommandPlan(
  command: string,
  system: Platform['id'],
  env: NodeJS.ProcessEnv = process.env,
): CommandPlan {
  if (system !== 'win32') return { bin: '/bin/sh', args: ['-c', command], detached: true }
  const folder = `${(env.SystemRoot || env.SYSTEMROOT || 'C:\\Windows').replace(/[\\/]+$/, '')}\\System32`
  // The old PowerShell that every Windows has doesn't know these operators.
  if (/&&|\|\|/.test(command)) {
    return { bin: `${folder}\\cmd.exe`, args: ['/d', '/s', '/c', `"${command}"`], detached: false, verbatim: true }
  }
  const lines = command.split(/\r?\n/).filter((line) => line.trim())
  const script = [STOP_AT_ERROR, ...lines.flatMap((line) => [line, STOP_AT_EXIT_CODE])].join('\n')
  const bin = `${folder}\\WindowsPowerShell\\v1.0\\powershell.exe`
  return { bin, args: [...POWERSHELL_OPTIONS, script], detached: false }
}
