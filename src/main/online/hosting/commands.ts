import type { HostingServer } from '#shared/online/hosting'
import { checkAppName, isAddon } from './apps.ts'
import { HostError } from './errors.ts'
import type { Link } from './link.ts'
import { LAST_LINE, machineCommand, machineOutcome, openInput } from './machine-command.ts'
import type { Servers } from './servers.ts'

const SECOND = 1_000
const MOST_SECONDS = 1_800
const MOST_OUTPUT = 200_000
const LONGEST_COMMAND = 20_000

export interface ExecOptions {
  command: string
  app?: string
  addon?: string
  timeoutSec?: number
}

export interface ExecResult {
  /** Null when the time ran out. */
  exitCode: number | null
  timedOut: boolean
  output: string
  truncated: boolean
  seconds: number
}

/** Commands as root on the machine, or in an app or its database. */
export function createCommands(servers: Pick<Servers, 'server'>, link: Link) {
  async function onMachine(server: HostingServer, command: string, seconds: number, signal?: AbortSignal) {
    const startedAt = Date.now()
    const input = openInput()
    const timeoutMs = (seconds + 30) * SECOND
    const options = { input, timeoutMs, signal, lastLine: LAST_LINE }
    const result = await link.raw(server, machineCommand(command, seconds), options)
    const { output, exitCode } = machineOutcome(result)
    // A command that ignores the request to end is killed, and then has another status.
    const timedOut = exitCode === 124 || (exitCode === 137 && Date.now() - startedAt >= seconds * SECOND)
    return {
      exitCode: timedOut ? null : exitCode,
      timedOut,
      output: output.slice(-MOST_OUTPUT),
      truncated: output.length > MOST_OUTPUT,
      seconds: Math.round((Date.now() - startedAt) / 100) / 10,
    }
  }

  return {
    async exec(serverId: string, options: ExecOptions, signal?: AbortSignal): Promise<ExecResult> {
      const server = await servers.server(serverId)
      const { command, app, addon, timeoutSec = 120 } = options
      if (!command.trim() || command.length > LONGEST_COMMAND) {
        throw new HostError('INVALID_COMMAND', 'Команда пустая или длиннее 20000 символов')
      }
      if (app !== undefined) checkAppName(app)
      if (addon !== undefined && (!app || !isAddon(addon))) {
        throw new HostError('INVALID_ADDON', 'База: postgres или redis, и нужно имя приложения')
      }
      const seconds = Math.min(Math.max(1, Math.round(timeoutSec)), MOST_SECONDS)
      if (!app) return onMachine(server, command, seconds, signal)
      await link.ensureScript(server)
      const args = ['exec', '--timeout', String(seconds), '--app', app, ...(addon ? ['--addon', addon] : [])]
      const timeoutMs = (seconds + 60) * SECOND
      return (await link.host(server, args, { input: command, timeoutMs, signal })) as ExecResult
    },
  }
}
