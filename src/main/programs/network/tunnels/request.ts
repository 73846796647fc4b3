import type { Dispatcher } from 'undici'
import { fetchAsPrograms, networkReason, programsWay } from '#main/base/http'
import { configuration } from '#main/base/platform'
import { idOrNothing, objectOrEmpty } from '#shared/base'
import { NOT_SERVED, OF_REGION } from '#shared/programs/harness'
import type { AccountProvider, Probe } from '#shared/programs/network'
import { isInReach } from '../own-service.ts'

const PROBE_MS = 10_000
/** Who only waits for the network asks again soon. */
const SERVES_MS = 5000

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

/** Whether the model service refuses everybody who asks it so. Fails when it is out of reach. */
async function refusesAll(ask: Fetch, service: string, withinMs: number): Promise<boolean> {
  const signal = AbortSignal.timeout(withinMs)
  const { status } = await ask(service, { method: 'HEAD', redirect: 'manual', signal })
  // Only a whole answer says why.
  return status === 403 && refusesCountry(await ask(service, { redirect: 'manual', signal }))
}

/**
 * Whether a program that goes out this way gets through to its model service, and is not refused for its country. `own`: the service
 * that the user has set in the program.
 */
export function serves({ tunnel }: Way, program: AccountProvider, own?: string): Promise<boolean> {
  const ask: Fetch = tunnel ? (address, init) => fetchThrough(tunnel, address, init) : fetchAsPrograms
  return refusesAll(ask, own ?? configuration.modelServices[program], SERVES_MS).then(
    (isRefused) => !isRefused,
    (error) => isInReach(own, error),
  )
}

/** Any other answer of the model service shows that it can be reached. `geo`: also asks where the route comes out. */
export async function probe(ask: Fetch, geo: boolean): Promise<Probe> {
  const started = performance.now()
  try {
    const isRefused = await refusesAll(ask, configuration.modelServices.claude, PROBE_MS)
    const latencyMs = Math.round(performance.now() - started)
    if (isRefused) return { checkedAt: Date.now(), reachable: false, latencyMs, error: NOT_SERVED }
    const exit = geo && configuration.exitLocation ? await exitOf(ask) : {}
    return { checkedAt: Date.now(), reachable: true, latencyMs, ...exit }
  } catch (error) {
    return { checkedAt: Date.now(), reachable: false, error: `провайдер недоступен: ${networkReason(error)}` }
  }
}
