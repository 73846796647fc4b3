import type { Dispatcher } from 'undici'
import { configuration } from '#main/platform'
import { idOrNothing, objectOrEmpty } from '#shared/forms'
import type { Probe } from '#shared/network'
import { networkReason } from './dial.ts'

const PROBE_MS = 10_000

const agents = new Map<string, Dispatcher>()

/** A request through the tunnel at `url`; it never falls back to the direct way. */
export async function fetchThrough(url: string, address: string, init?: RequestInit): Promise<Response> {
  const undici = await import('undici')
  const dispatcher = agents.get(url) ?? new undici.ProxyAgent(url)
  agents.set(url, dispatcher)
  // The library's records are those of Node, declared a second time.
  return undici.fetch(address, { ...(init as object), dispatcher }) as unknown as Promise<Response>
}

/** How one request goes out: through a tunnel, or directly. */
export interface Way {
  tunnel?: string
}

export const fetchBy = ({ tunnel }: Way, address: string, init?: RequestInit): Promise<Response> =>
  tunnel ? fetchThrough(tunnel, address, init) : fetch(address, init)

type Fetch = (address: string, init: RequestInit) => Promise<Response>

async function exitOf(ask: Fetch): Promise<Pick<Probe, 'exitIp' | 'location'>> {
  try {
    const response = await ask(configuration.exitLocation, { signal: AbortSignal.timeout(PROBE_MS) })
    const { ip, city, country } = objectOrEmpty(await response.json())
    return { exitIp: idOrNothing(ip), location: [city, country].filter(idOrNothing).join(', ') || undefined }
  } catch {
    return {} // the route works all the same
  }
}

/** Any answer of the model service shows that it can be reached. `geo`: also asks where the route comes out. */
export async function probe(ask: Fetch, geo: boolean): Promise<Probe> {
  const started = performance.now()
  try {
    const signal = AbortSignal.timeout(PROBE_MS)
    await ask(configuration.modelServices.claude, { method: 'HEAD', redirect: 'manual', signal })
    const latencyMs = Math.round(performance.now() - started)
    const exit = geo && configuration.exitLocation ? await exitOf(ask) : {}
    return { checkedAt: Date.now(), reachable: true, latencyMs, ...exit }
  } catch (error) {
    return { checkedAt: Date.now(), reachable: false, error: `провайдер недоступен: ${networkReason(error)}` }
  }
}
