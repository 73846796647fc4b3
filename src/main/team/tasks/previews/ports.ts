import { createServer } from 'node:net'
import { type AllocatedPort, portEnvironmentName, type WorkspacePort } from '#shared/team/tasks'

const NO_PORT = 'Не удалось выделить порт'
/** A system without IPv6, say. Nobody can listen there. */
const NO_SUCH_ADDRESS = ['EAFNOSUPPORT', 'EADDRNOTAVAIL']
/** A server on any of these would get some of the preview's visitors. */
const OTHER_ADDRESSES = ['::1', '0.0.0.0', '::']
const MOST_PICKS = 20

/** Binds the port for a moment; port 0 lets the system choose. Undefined where the address doesn't exist. */
function tryToBind(port: number, host: string): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    const server = createServer()
    server.on('error', (error: NodeJS.ErrnoException) => {
      if (NO_SUCH_ADDRESS.includes(error.code ?? '')) resolve(undefined)
      else reject(error)
    })
    server.listen({ port, host, exclusive: true }, () => {
      const address = server.address()
      const bound = typeof address === 'object' ? address?.port : undefined
      server.close(() => (bound ? resolve(bound) : reject(new Error(NO_PORT))))
    })
  })
}

const isTaken = ({ code }: NodeJS.ErrnoException) => code === 'EADDRINUSE'

async function freePort(wanted: number): Promise<number> {
  const port = await tryToBind(wanted, '127.0.0.1')
  if (!port) throw new Error(NO_PORT)
  for (const host of OTHER_ADDRESSES) await tryToBind(port, host)
  return port
}

async function availablePort(preferred: number, excluded: ReadonlySet<number>): Promise<number> {
  const first = excluded.has(preferred) ? undefined : await freePort(preferred).catch(() => undefined)
  if (first) return first
  for (let pick = 0; pick < MOST_PICKS; pick++) {
    // What the system picks for one address may be in use on another, also by a connection that leads out.
    const port = await freePort(0).catch((error) => {
      if (!isTaken(error)) throw error
    })
    if (port && !excluded.has(port)) return port
  }
  throw new Error('Не удалось найти свободный локальный порт')
}

/** Nothing holds the ports until the preview's own program takes them. */
export async function allocatePorts(
  configured: readonly WorkspacePort[],
  inUse: Iterable<number>,
): Promise<AllocatedPort[]> {
  const taken = new Set(inUse)
  const ports: AllocatedPort[] = []
  for (const { name, port: preferred } of configured) {
    const port = await availablePort(preferred, taken)
    taken.add(port)
    ports.push({ name, port, env: portEnvironmentName(name) })
  }
  return ports
}
