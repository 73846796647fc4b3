import { lookup } from 'node:dns/promises'
import type { LookupFunction } from 'node:net'
import { privateAddress } from './private-address.ts'

interface Address {
  address: string
  family: number
}

/**
 * Where a host may be reached: its first address, or nothing when one of its addresses is private and that is not
 * allowed. The request must go to exactly this address: asked again, a hostile name server would answer with another.
 */
export async function checkedAddress(url: URL, allowPrivate: boolean): Promise<Address | undefined> {
  const found = await lookup(url.hostname.replace(/^\[|\]$/g, ''), { all: true })
  return allowPrivate || !found.some(({ address }) => privateAddress(address)) ? found[0] : undefined
}

/** Every connection goes to this one address. Certificates are checked against the host's name. */
async function agentFor(to: Address) {
  const { Agent } = await import('undici')
  const toAddress: LookupFunction = (_host, { all }, answer) =>
    all ? answer(null, [to]) : answer(null, to.address, to.family)
  // Without pipelining the connection ends with its answer.
  return new Agent({ connect: { lookup: toAddress }, pipelining: 0 })
}

/** A request to one address of the host. Redirects are not followed. */
export async function fetchPinned(to: Address, url: URL, init: RequestInit): Promise<Response> {
  const { fetch } = await import('undici')
  const dispatcher = await agentFor(to)
  // The library's records are those of Node, declared a second time.
  return fetch(url, { ...(init as object), redirect: 'manual', dispatcher }) as unknown as Promise<Response>
}

interface BareRequest {
  method: string
  headers: Record<string, string>
  body?: string
  signal: AbortSignal
}

/** As `fetchPinned`, without the manners of a browser: no header is added, and the body comes as it was sent. */
export async function requestPinned(to: Address, url: URL, { method, ...rest }: BareRequest) {
  const { request } = await import('undici')
  // The library's type leaves out methods that servers made up themselves.
  return request(url, { ...rest, method: method as 'GET', dispatcher: await agentFor(to) })
}
