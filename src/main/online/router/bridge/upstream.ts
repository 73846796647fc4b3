// The bridge's requests to the service, with the device key that no agent program sees.

import { networkReason } from '#main/base/http'
import type { PlainAnswer, PlainRequest, Way } from '#main/programs/network'
import { messageOf } from '#shared/base'
import type { RouterClientError } from '../service/error.ts'
import { RATE_PREFIX } from '../translation/errors.ts'
import { BridgeFailure } from './http.ts'

const HEADERS_TIMEOUT_MS = 120_000
/** After a new key was refused too, another one would not help soon. */
const DEAD_KEY_COOLDOWN_MS = 5 * 60_000

export interface UpstreamDeps {
  /** The service's base address. */
  upstream(): string
  /** The route of the router's account; null when that is closed. */
  way(): Promise<Way | null>
  request(way: Way, url: string, wanted: PlainRequest): Promise<PlainAnswer>
  key(): Promise<string>
  /** Another key than the one that the service refused. */
  refreshKey(refused: string): Promise<string>
  /** Empty to send none. */
  userAgent: string
  headersTimeoutMs?: number
}

/** What the application gives to each request. */
interface Pass {
  key: string
  way: Way | null
}

interface UpstreamRequest {
  pass: Promise<Pass>
  path: string
  /** Without a body the request is a GET. */
  body?: Uint8Array
  stream?: boolean
  signal: AbortSignal
}

function clientFailure(error: unknown): BridgeFailure {
  const message = messageOf(error)
  switch ((error as Partial<RouterClientError>).code) {
    case 'account':
      return new BridgeFailure(401, 'authentication_error', message)
    case 'rate':
      return new BridgeFailure(
        429,
        'rate_limit_error',
        message.startsWith(RATE_PREFIX) ? message : RATE_PREFIX + message,
      )
    case 'invalid':
      return new BridgeFailure(400, 'invalid_request_error', message)
    case 'unavailable':
    case 'network':
      return new BridgeFailure(503, 'overloaded_error', message)
    default:
      return new BridgeFailure(502, 'api_error', `Yelto Router недоступен: ${message}`)
  }
}

export function createUpstream({
  upstream,
  way,
  request,
  key,
  refreshKey,
  userAgent,
  headersTimeoutMs = HEADERS_TIMEOUT_MS,
}: UpstreamDeps) {
  let deadKeyAt = 0

  async function send({ key: bearer, way: open }: Pass, { path, body, stream, signal }: UpstreamRequest) {
    if (!open) {
      const refused = 'Сетевая защита не пустила запрос к Yelto Router: прокси не поднят'
      throw new BridgeFailure(503, 'api_error', refused)
    }
    const late = new AbortController()
    const timer = setTimeout(() => late.abort(), headersTimeoutMs)
    const headers: Record<string, string> = {
      authorization: `Bearer ${bearer}`,
      accept: stream ? 'text/event-stream' : 'application/json',
    }
    if (body !== undefined) headers['content-type'] = 'application/json'
    if (userAgent) headers['user-agent'] = userAgent
    try {
      return await request(open, upstream() + path, {
        method: body === undefined ? 'GET' : 'POST',
        headers,
        body,
        signal: AbortSignal.any([signal, late.signal]),
      })
    } catch (error) {
      if (signal.aborted) throw error
      if (late.signal.aborted) {
        const text = 'Yelto Router не ответил вовремя, повторяю запрос'
        throw new BridgeFailure(529, 'overloaded_error', text, { 'retry-after': '2' })
      }
      throw new BridgeFailure(502, 'api_error', `Yelto Router недоступен: ${networkReason(error)}`)
    } finally {
      clearTimeout(timer)
    }
  }

  async function passWith(gotten: Promise<string>): Promise<Pass> {
    try {
      const [bearer, open] = await Promise.all([gotten, way()])
      return { key: bearer, way: open }
    } catch (error) {
      throw clientFailure(error)
    }
  }

  return {
    /** Takes a look at a file, so it is asked for while the client's request still comes in. */
    pass(): Promise<Pass> {
      const pass = passWith(key())
      pass.catch(() => {}) // told by `ask`, if the request ever gets there
      return pass
    },

    /** A refused key is replaced once. */
    async ask(asked: UpstreamRequest): Promise<PlainAnswer> {
      const pass = await asked.pass
      const first = await send(pass, asked)
      if (first.statusCode !== 401 || Date.now() - deadKeyAt < DEAD_KEY_COOLDOWN_MS) return first
      await first.body.dump()
      const second = await send(await passWith(refreshKey(pass.key)), asked)
      deadKeyAt = second.statusCode === 401 ? Date.now() : 0
      return second
    },
  }
}
