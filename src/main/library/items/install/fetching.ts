// What runs by npx or Docker is fetched at its first start, and may have hundreds of megabytes. Agent programs wait for a
// server for half a minute, then work without it and say nothing. So it is fetched beforehand.
import { homedir } from 'node:os'
import { locate, outputOf } from '#main/base/platform'
import type { McpServerRecord } from '#shared/library/items'

const LONGEST_MS = 15 * 60_000
/** Who has no network now hears so within seconds. */
const NPM_PATIENCE = { npm_config_fetch_retry_mintimeout: '1000', npm_config_fetch_retry_maxtimeout: '3000' }

/** Fetches the same as the server's own command, and doesn't start it. */
function fetchCommand({ command, args = [] }: McpServerRecord): [program: string, ...args: string[]] | undefined {
  const [yes = '', name = ''] = args
  if (command === 'npx' && /^(?:-y|--yes)$/.test(yes) && /^[^-]/.test(name)) {
    return ['npx', yes, '--package', name, '--', 'node', '--version']
  }
  const image = command === 'docker' && args.find((arg) => arg.includes('@sha256:'))
  return image ? ['docker', 'pull', '--quiet', image] : undefined
}

/** False when it could not be fetched, though its program is there. `begins` is called before anything is fetched. */
export async function fetchServer(server: McpServerRecord, signal: AbortSignal, begins = () => {}): Promise<boolean> {
  const [name, ...args] = fetchCommand(server) ?? []
  const program = name && (await locate(name))
  if (!program || signal.aborted) return true
  begins()
  const options = { cwd: homedir(), env: { ...process.env, ...NPM_PATIENCE }, timeoutMs: LONGEST_MS, signal }
  return outputOf(program, args, options).then(
    ({ code }) => code === 0,
    () => false,
  )
}
