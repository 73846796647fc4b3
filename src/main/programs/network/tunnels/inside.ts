// The network inside: of the company, as by its VPN, or of the house. The user's proxy abroad knows neither its names nor its
// addresses, and what is sent there without encryption is not for the proxy to read.

import { lookup } from 'node:dns/promises'
import { once } from 'node:events'
import { connect, isIP, type Socket } from 'node:net'
import { goesRound, privateAddress } from '#main/base/http'

export interface Target {
  host: string
  port: number
}

/** Whoever does not answer so soon may be behind the proxy: some lead into a network of their own. */
const CONNECT_MS = 2000

/** Names that the public name servers don't have. */
const INSIDE = /^[^.]+$|\.(?:corp|home|home\.arpa|internal|intranet|lan|local|localdomain|localhost|private|test)$/i

/**
 * Whether the host may be inside. Only such names are looked up here: the local name server is not to hear where else agents go.
 * Programs go to loopback by themselves.
 */
export const mayBeInside = ({ host, port }: Target, env = process.env): boolean =>
  isIP(host) ? privateAddress(host) && !/^(?:127\.|::1$)/.test(host) : INSIDE.test(host) || goesRound(env, host, port)

/** Nothing for a host that is not inside, or not to be reached from here. */
export async function connectInside(target: Target): Promise<Socket | undefined> {
  if (!mayBeInside(target)) return undefined
  const found = await lookup(target.host, { all: true }).catch(() => [])
  if (!found.some(({ address }) => privateAddress(address))) return undefined
  const socket = connect(target).on('error', () => {})
  try {
    await once(socket, 'connect', { signal: AbortSignal.timeout(CONNECT_MS) })
    return socket.setNoDelay()
  } catch {
    socket.destroy()
  }
}
