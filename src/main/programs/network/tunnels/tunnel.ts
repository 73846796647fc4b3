import { randomInt } from 'node:crypto'
import { LOOPBACK } from '#main/base/processes'
import { platform } from '#shared/platform'

/** Below the ports that systems hand out to outgoing connections, which would take ours while we are not running. */
const LOCAL_PORTS = [20_000, 30_000] as const

/** A local HTTP proxy that leads through one of the user's proxies. */
export interface RunningTunnel {
  mode: 'direct' | 'engine'
  /** Rejects when the proxy's server does not answer; only where that can be told without a request. */
  reach?(): Promise<void>
  /** Why the last connection through it failed. */
  lastFailure?(): string | undefined
  stop(): Promise<void>
}

export const isPortUnusable = (code: unknown): boolean =>
  ['EADDRINUSE', 'EACCES', 'EADDRNOTAVAIL'].some((known) => known === code)

/** A port for a tunnel that had none so far. */
export function anyLocalPort(taken: readonly (number | undefined)[]): number {
  let port: number
  do port = randomInt(...LOCAL_PORTS)
  while (taken.includes(port))
  return port
}

/** Sends a program's requests to the tunnel. Loopback stays direct: hooks and our own services live there. */
export function proxyEnv(url: string, windows = platform.isWindows): Record<string, string> {
  const upper = { HTTPS_PROXY: url, HTTP_PROXY: url, NO_PROXY: LOOPBACK }
  const lower = Object.entries(upper).map(([name, value]) => [name.toLowerCase(), value])
  return windows ? upper : { ...upper, ...Object.fromEntries(lower) }
}
