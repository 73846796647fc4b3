import { checkedAddress, fetchPinned } from '#main/base/http'
import { isThisMachine } from '#shared/platform'
import { steersConnection } from '../names.ts'

/** The most that a server may answer at once. */
export const MAX_RESPONSE = 4 * 1024 * 1024
const LONGEST_BODY = 256_000
const METHODS = ['GET', 'POST', 'DELETE']
const WITHOUT_BODY = [204, 205]
/** The body is handed on unpacked and in one piece, and a probe keeps no cookies. */
const DROPPED_HEADERS = ['set-cookie', 'content-encoding', 'transfer-encoding']

export interface Reach {
  /** Private addresses and plain HTTP may be reached too. */
  allowLocal: boolean
  /** Where services of this application listen on this machine; never allowed. */
  ownPorts: readonly number[]
}

/** The parsed address when it is a plain one of a web server. */
export function webAddress(text: string | URL): URL {
  const url = new URL(text)
  if (!/^https?:$/.test(url.protocol) || url.username || url.password || url.hash) throw new Error('probe_url')
  return url
}

const portOf = ({ port, protocol }: URL): number => Number(port) || (protocol === 'https:' ? 443 : 80)

function limited(body: ReadableStream<Uint8Array>): ReadableStream<Uint8Array> {
  let bytes = 0
  return body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        bytes += piece.length
        if (bytes > MAX_RESPONSE) throw new Error('probe_size')
        controller.enqueue(piece)
      },
    }),
  )
}

/** For all requests of one probe: they reach one server, at an address that was judged before, and nothing else. */
export function guardedFetch(origin: string, { allowLocal, ownPorts }: Reach, probe: AbortSignal) {
  return async (target: string | URL, init: RequestInit = {}): Promise<Response> => {
    const url = webAddress(target)
    if (url.origin !== origin) throw new Error('probe_origin')
    const { method = 'GET', body } = init
    const headers = new Headers(init.headers)
    if ([...headers.keys()].some(steersConnection)) throw new Error('probe_header')
    if (!METHODS.includes(method) || (body && (typeof body !== 'string' || body.length > LONGEST_BODY))) {
      throw new Error('probe_request')
    }

    const to = await checkedAddress(url, allowLocal)
    if (!to || (!allowLocal && url.protocol !== 'https:')) throw new Error('probe_network')
    if (ownPorts.includes(portOf(url)) && isThisMachine(to.address)) throw new Error('probe_url')

    const signal = AbortSignal.any(init.signal ? [probe, init.signal] : [probe])
    const response = await fetchPinned(to, url, { method, headers, body, signal })
    const { status } = response
    if (status >= 300 && status < 400) {
      await response.body?.cancel()
      throw new Error('probe_redirect')
    }
    const kept = [...response.headers].filter(([name, value]) => value && !DROPPED_HEADERS.includes(name))
    if (WITHOUT_BODY.includes(status) || !response.body) {
      await response.body?.cancel()
      return new Response(null, { status, headers: kept })
    }
    return new Response(limited(response.body), { status, headers: kept })
  }
}
