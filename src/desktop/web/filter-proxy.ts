// What a partition does not reach directly goes through this SOCKS5 proxy, WebSockets and workers included. It resolves
// the names itself, so it judges the address that is really connected to.

import { lookup } from 'node:dns'
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, isIP, type LookupFunction, type Socket } from 'node:net'
import { pipeline } from 'node:stream'
import { isOwnClient, isThisMachine } from '#shared/platform'
import type { PartitionRules } from '../web-types.ts'

const REMEMBERED_FAILURES = 200
const BLOCKED = 'EBLOCKED'
const REFUSED_BY_PROXY = 'EPROXY'
/**
 * After 250 ms Node gives up the first address of a name, though it may have answered: a busy machine notices that
 * late. Where no service listens, this machine refuses at once.
 */
const OWN_SERVICE_MS = 10_000
const GREETING = Buffer.of(5, 0)
const reply = (code: number) => Buffer.of(5, code, 0, 1, 0, 0, 0, 0, 0, 0)

/** Ports of the filter proxies themselves: a page must not go out through another partition's. */
const own = new Set<number>()

const LOCALHOST = [
  { address: '127.0.0.1', family: 4 },
  { address: '::1', family: 6 },
]

/** The engine's names for what the system reports. Behind a proxy the engine knows only that the proxy failed. */
const ENGINE_ERRORS: Record<string, string> = {
  [BLOCKED]: 'ERR_BLOCKED_BY_CLIENT',
  [REFUSED_BY_PROXY]: 'ERR_TUNNEL_CONNECTION_FAILED',
  ENOTFOUND: 'ERR_NAME_NOT_RESOLVED',
  EAI_AGAIN: 'ERR_NAME_NOT_RESOLVED',
  ECONNREFUSED: 'ERR_CONNECTION_REFUSED',
  ETIMEDOUT: 'ERR_CONNECTION_TIMED_OUT',
  EHOSTUNREACH: 'ERR_ADDRESS_UNREACHABLE',
  ENETUNREACH: 'ERR_INTERNET_DISCONNECTED',
}

export interface FilterProxy {
  port: number
  /** Why the last connection to the host and port of this address failed, in the engine's words. */
  failureOf(url: string): string | undefined
  close(): void
}

const blocked = () => Object.assign(new Error('blocked'), { code: BLOCKED })

/** Browsers take these names for this machine, whatever the system's resolver does. */
const isLocalhost = (name: string) => /(^|\.)localhost\.?$/i.test(name)

function connectTo(host: string, port: number, guarded: boolean): Socket {
  const resolve: LookupFunction = (name, _options, done) => {
    const judge = (addresses: typeof LOCALHOST, here: boolean) =>
      !here && addresses.some(({ address }) => isThisMachine(address)) ? done(blocked(), []) : done(null, addresses)
    if (isLocalhost(name)) process.nextTick(judge, LOCALHOST, !guarded)
    // Any site can give its name an address of this machine, and the engine does not learn of it.
    else lookup(name, { all: true }, (error, addresses) => (error ? done(error, []) : judge(addresses, false)))
  }
  if (guarded && isIP(host) && isThisMachine(host)) throw blocked()
  const autoSelectFamilyAttemptTimeout = isLocalhost(host) ? OWN_SERVICE_MS : undefined
  return connect({ host, port, lookup: resolve, autoSelectFamily: true, autoSelectFamilyAttemptTimeout, noDelay: true })
}

/** The engine sends each message of the handshake in one piece, and always names the host as a text. */
async function readTarget(client: Socket): Promise<{ host: string; port: number }> {
  const [greeting] = (await once(client, 'data')) as [Buffer]
  if (greeting[0] !== 5) throw new Error('not SOCKS5')
  client.write(GREETING)
  const [request] = (await once(client, 'data')) as [Buffer]
  client.pause()
  if (request[1] !== 1 || request[3] !== 3) throw new Error('not a connection to a name')
  const end = 5 + request.readUInt8(4)
  return { host: request.toString('latin1', 5, end).replace(/^\[|]$/g, ''), port: request.readUInt16BE(end) }
}

export async function startFilterProxy({
  blockedPorts,
  wayOut,
}: Pick<PartitionRules, 'blockedPorts' | 'wayOut'>): Promise<FilterProxy> {
  const failures = new Map<string, string>()
  const clients = new Set<Socket>()
  /** A broken connection ends both of its sides; the page learns of it from the engine. */
  const ignore = () => {}

  async function byOwnWay(host: string, port: number): Promise<Socket | undefined> {
    try {
      // Pages read the type of the rules too, and know no sockets.
      return (await wayOut?.connect(host, port)) as Socket | undefined
    } catch (cause) {
      throw Object.assign(new Error('refused', { cause }), { code: REFUSED_BY_PROXY })
    }
  }

  async function serve(client: Socket) {
    if (!(await isOwnClient(client))) return void client.destroy()
    const { host, port } = await readTarget(client)
    const place = `${host}:${port}`
    const guarded = own.has(port) || blockedPorts().includes(port)
    const isHere = isIP(host) ? isThisMachine(host) : isLocalhost(host)
    try {
      // Only a direct connection is judged by its address: a proxy on this machine would lead to our services.
      const outside = guarded || isHere ? undefined : await byOwnWay(host, port)
      const upstream = (outside ?? connectTo(host, port, guarded)).on('error', ignore)
      if (client.destroyed) upstream.destroy()
      client.once('close', () => upstream.destroy())
      if (!outside) await once(upstream, 'connect')
      failures.delete(place)
      client.write(reply(0))
      pipeline(client, upstream, ignore)
      pipeline(upstream, client, ignore)
    } catch (error) {
      const [oldest = ''] = failures.keys()
      if (failures.size >= REMEMBERED_FAILURES) failures.delete(oldest)
      failures.set(place, ENGINE_ERRORS[(error as NodeJS.ErrnoException).code ?? ''] ?? 'ERR_CONNECTION_FAILED')
      client.end(reply(1)).resume()
    }
  }

  const server = createServer({ noDelay: true }, (client) => {
    clients.add(client)
    client.on('error', ignore).once('close', () => clients.delete(client))
    serve(client).catch(() => client.destroy())
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  server.on('error', (error) => console.error('[desktop] web filter:', error.message))
  const { port } = server.address() as AddressInfo
  own.add(port)

  return {
    port,
    failureOf(url) {
      if (!URL.canParse(url)) return undefined
      const { hostname, port, protocol } = new URL(url)
      return failures.get(`${hostname.replace(/^\[|]$/g, '')}:${port || (protocol === 'https:' ? 443 : 80)}`)
    },
    close() {
      own.delete(port)
      server.close()
      for (const client of clients) client.destroy()
    },
  }
}
