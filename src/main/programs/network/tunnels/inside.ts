// The network inside: of the company, as by its VPN, or of the house. The user's proxy abroad knows neither its names nor its
// addresses, and what is sent there without encryption is not for the proxy to read.

import { lookup } from 'node:dns'
import { once } from 'node:events'
import { BlockList, connect, isIP, type LookupFunction, type Socket } from 'node:net'
import { goesRound } from '#main/base/http'

export interface Target {
  host: string
  port: number
}

/** Whoever does not answer so soon may be behind the proxy: some lead into a network of their own. */
const CONNECT_MS = 2000
/** As long as for a proxy's own connections: a model in the company's network may think for minutes too. */
const KEEP_ALIVE_MS = 60_000

/** Names that the public name servers don't have. */
const INSIDE = /^[^.]+$|\.(?:corp|home|home\.arpa|internal|intranet|lan|local|localdomain|localhost|private|test)$/i

const LOOPBACK = new BlockList()
LOOPBACK.addSubnet('127.0.0.0', 8)
LOOPBACK.addAddress('::1', 'ipv6')

/**
 * Only what never leads to the internet. Other reserved addresses may: a VPN program gives them to public names, and some of IPv6
 * hold a public IPv4 address.
 */
const NETS = new BlockList()
for (const [net, bits] of Object.entries({ '10.0.0.0': 8, '172.16.0.0': 12, '192.168.0.0': 16, '100.64.0.0': 10 })) {
  NETS.addSubnet(net, bits)
}
NETS.addSubnet('fc00::', 7, 'ipv6')

const isIn = (nets: BlockList, address: string) => nets.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')

/** By "*" the user names nothing in particular. */
const isNamed = ({ host, port }: Target, env: NodeJS.ProcessEnv) =>
  goesRound(env, host, port) && !goesRound(env, 'any.invalid', port)

/**
 * Whether the host may be inside. Only such names are looked up here: the local name server is not to hear where else agents go.
 * Programs go to loopback by themselves.
 */
export const mayBeInside = (target: Target, env = process.env): boolean =>
  isIP(target.host) ? isIn(NETS, target.host) : INSIDE.test(target.host) || isNamed(target, env)

/** The connection goes to these addresses alone: a name may have public ones beside them. */
const insideOnly: LookupFunction = (host, options, answer) =>
  lookup(host, { ...options, all: true }, (error, found = []) => {
    const inside = found.filter(({ address }) => isIn(NETS, address) || isIn(LOOPBACK, address))
    answer(error ?? (inside.length > 0 ? null : new Error('not inside')), inside)
  })

/** Who has kept us waiting in vain, and whether he is being tried again. */
const away = new Map<string, boolean>()

async function reach(target: Target, key: string): Promise<Socket | undefined> {
  const signal = AbortSignal.timeout(CONNECT_MS)
  const socket = connect({ ...target, lookup: insideOnly, autoSelectFamily: true }).on('error', () => {})
  try {
    await once(socket, 'connect', { signal })
    away.delete(key)
    return socket.setNoDelay().setKeepAlive(true, KEEP_ALIVE_MS)
  } catch {
    socket.destroy()
    if (signal.aborted) away.set(key, false)
    else away.delete(key) // a refusal comes at once
  }
}

/** Nothing for a host that is not inside, or not to be reached from here. */
export async function connectInside(target: Target): Promise<Socket | undefined> {
  if (!mayBeInside(target)) return undefined
  const key = `${target.host}:${target.port}`
  const isTried = away.get(key)
  if (isTried === undefined) return reach(target, key)
  // Only the first connection waits. The others go through the proxy until a VPN, for instance, leads there.
  if (!isTried) {
    away.set(key, true)
    void reach(target, key).then((socket) => socket?.destroy())
  }
}
