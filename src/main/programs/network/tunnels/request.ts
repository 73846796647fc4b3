import type { Dispatcher } from 'undici'
import { networkReason, programsWay } from '#main/base/http'
import { configuration } from '#main/base/platform'
import { idOrNothing, objectOrEmpty } from '#shared/base'
import { NOT_SERVED, OF_REGION } from '#shared/programs/harness'
import type { Probe } from '#shared/programs/network'

const PROBE_MS = 10_000

const agents = new Map<string, Dispatcher>()

function agentOf({ ProxyAgent }: typeof import('undici'), tunnel: string): Dispatcher {
  const agent = agents.get(tunnel) ?? new ProxyAgent(tunnel)
  agents.set(tunnel, agent)
  return agent
}

/** A request through the tunnel at `url`; it never falls back to the direct way. */
export async function fetchThrough(url: string, address: string, init?: RequestInit): Promise<Response> {
  const undici = await import('undici')
  const dispatcher = agentOf(undici, url)
  // The library's records are those of Node, declared a second time.
  return undici.fetch(address, { ...(init as object), dispatcher }) as unknown as Promise<Response>
}

/** How one request goes out: through a tunnel, or as programs without one. */
export interface Way {
  tunnel?: string
}

export interface PlainRequest {
  method: 'GET' | 'HEAD' | 'POST'
  headers?: Record<string, string>
  body?: Uint8Array
  signal: AbortSignal
}

/** A model may think for many minutes without a word; a connection that is silent for longer is dead. */
const SILENCE_MS = 15 * 60_000

/** A millisecond quicker than `fetch`. For its first word it waits as long as its signal lets it. */
export async function requestBy({ tunnel }: Way, address: string, wanted: PlainRequest, silenceMs = SILENCE_MS) {
  const undici = await import('undici')
  const dispatcher = tunnel ? agentOf(undici, tunnel) : await programsWay(address)
  return undici.request(address, { ...wanted, dispatcher, headersTimeout: 0, bodyTimeout: silenceMs })
}

export type PlainAnswer = Dispatcher.ResponseData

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

/** Whether this is how a model service refuses everybody from a country. Reads the answer of such a status. */
export const refusesCountry = async (response: Response): Promise<boolean> =>
  response.status === 403 && OF_REGION.test(await response.text().catch(() => ''))

/** Any other answer of the model service shows that it can be reached. `geo`: also asks where the route comes out. */
export async function probe(ask: Fetch, geo: boolean): Promise<Probe> {
  const started = performance.now()
  try {
    const signal = AbortSignal.timeout(PROBE_MS)
    const service = configuration.modelServices.claude
    const { status } = await ask(service, { method: 'HEAD', redirect: 'manual', signal })
    const latencyMs = Math.round(performance.now() - started)
    // Only a whole answer says why.
    if (status === 403 && (await refusesCountry(await ask(service, { redirect: 'manual', signal })))) {
      return { checkedAt: Date.now(), reachable: false, latencyMs, error: NOT_SERVED }
    }
    const exit = geo && configuration.exitLocation ? await exitOf(ask) : {}
    return { checkedAt: Date.now(), reachable: true, latencyMs, ...exit }
  } catch (error) {
    return { checkedAt: Date.now(), reachable: false, error: `провайдер недоступен: ${networkReason(error)}` }
  }
}
