// What runs by npx or Docker is fetched at its first start, and may have hundreds of megabytes. Agent programs wait for a
// server for half a minute, then work without it and say nothing. So it is fetched beforehand.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import { locate, removeHalfServers } from '#main/base/platform'
import { settledWithin, timeLimit } from '#shared/base'
import type { McpServerRecord } from '#shared/library/items'
import { platform } from '#shared/platform'

const LONGEST_MS = 15 * 60_000
const TIDY_MS = 10_000
/** Who has no network now hears so within seconds, and within minutes where nothing answers. */
const NPM_PATIENCE = {
  npm_config_fetch_retry_mintimeout: '1000',
  npm_config_fetch_retry_maxtimeout: '3000',
  npm_config_fetch_timeout: '60000',
}

/** Fetches the same as the server's own command, and doesn't start it. */
function fetchCommand({ command, args = [] }: McpServerRecord): [program: string, ...args: string[]] | undefined {
  const at = args.findIndex((arg) => !/^(?:-y|--yes|--registry=.*)$/.test(arg))
  const name = args[at]
  if (command === 'npx' && at > 0 && name && !name.startsWith('-')) {
    return ['npx', ...args.slice(0, at), '--package', name, '--', 'node', '--version']
  }
  const image = command === 'docker' && args.find((arg) => arg.includes('@sha256:'))
  return image ? ['docker', 'pull', '--quiet', image] : undefined
}

/**
 * Killed midway, npx leaves half a server, and from then on takes it for the whole. Asked to end, it tidies up. On Windows nobody
 * can ask: there it goes on until it is done.
 */
async function stop({ pid, exitCode, signalCode }: ChildProcess, ended: Promise<unknown>): Promise<void> {
  if (!pid || exitCode !== null || signalCode !== null || platform.isWindows) return
  try {
    process.kill(-pid, 'SIGTERM')
  } catch {
    return // it has just ended
  }
  await settledWithin(ended, TIDY_MS)
}

interface FetchOptions {
  env?: NodeJS.ProcessEnv
  /** Called before anything is fetched. */
  begins?(): void
}

/** False when it could not be fetched, though its program is there. */
export async function fetchServer(
  server: McpServerRecord,
  signal: AbortSignal,
  { env = process.env, begins = () => {} }: FetchOptions = {},
): Promise<boolean> {
  const [name, ...args] = fetchCommand(server) ?? []
  const program = name && (await locate(name))
  await removeHalfServers()
  if (!program || signal.aborted) return true
  begins()
  const { bin, args: planned, verbatim } = platform.spawnPlan(program, args)
  const child = spawn(bin, planned, {
    cwd: homedir(),
    env: { ...env, ...NPM_PATIENCE },
    stdio: 'ignore',
    detached: !platform.isWindows,
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
  })
  const ended = new Promise<boolean>((resolve) => {
    child.once('exit', (code) => resolve(code === 0)).once('error', () => resolve(false))
  })
  const stopped = once(AbortSignal.any([signal, timeLimit(LONGEST_MS)]), 'abort').then(() => stop(child, ended))
  return Promise.race([ended, stopped.then(() => false)])
}
