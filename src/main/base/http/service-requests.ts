// The maker's services are reached as a browser would reach them: by the proxy that the user's system names.

import { isIP, type Socket } from 'node:net'
import type { Dispatcher } from 'undici'
import { isThisMachine } from '#shared/platform'
import { connectBySystemProxy, systemProxyFor, systemProxyTo } from './system-proxy.ts'

const PORTS: Record<string, number> = { 'http:': 80, 'ws:': 80, 'https:': 443, 'wss:': 443 }

function targetOf(address: string) {
  const { protocol, hostname, port } = new URL(address)
  const host = hostname.replace(/^\[|]$/g, '')
  const isHere = isIP(host) ? isThisMachine(host) : /(^|\.)localhost$/.test(host)
  return { host, port: Number(port) || PORTS[protocol]!, isHere, isSecure: PORTS[protocol] === 443 }
}

/**
 * A connection to the service, encrypted where its address asks for that. Nothing when it is to be reached directly;
 * rejects when the proxy does not open the connection.
 */
export async function connectToService(address: string): Promise<Socket | undefined> {
  const { host, port, isHere, isSecure } = targetOf(address)
  const socket = isHere ? undefined : await connectBySystemProxy(host, port)
  if (!socket || !isSecure) return socket
  const { connect } = await import('node:tls')
  return connect({ socket, host, servername: isIP(host) ? undefined : host, ALPNProtocols: ['http/1.1'] })
}

let agent: Dispatcher | undefined

async function systemAgent(): Promise<Dispatcher> {
  const { Agent, buildConnector } = await import('undici')
  const connectDirectly = buildConnector({})
  agent ??= new Agent({
    connect(target, done) {
      // A redirect may lead where no proxy stands between.
      connectToService(`${target.protocol}//${target.hostname}:${target.port || PORTS[target.protocol]}`).then(
        (socket) => (socket ? done(null, socket) : connectDirectly(target, done)),
        (error) => done(error, null),
      )
    },
  })
  return agent
}

/** The library takes a form of Node's for a text. */
async function withEncodedForm(init: RequestInit): Promise<RequestInit> {
  if (!(init.body instanceof FormData)) return init
  const encoded = new Response(init.body)
  const headers = new Headers(init.headers)
  headers.set('content-type', encoded.headers.get('content-type')!)
  return { ...init, headers: Object.fromEntries(headers), body: await encoded.arrayBuffer() }
}

async function fetchBy(dispatcher: Dispatcher | undefined, address: string, init: RequestInit): Promise<Response> {
  if (!dispatcher) return fetch(address, init)
  const undici = await import('undici')
  // The library's records are those of Node, declared a second time.
  const options = { ...((await withEncodedForm(init)) as object), dispatcher }
  return undici.fetch(address, options) as unknown as Promise<Response>
}

export async function fetchBySystemProxy(address: string, init: RequestInit = {}): Promise<Response> {
  const { host, port, isHere } = targetOf(address)
  const isProxied = !isHere && (await systemProxyTo(host, port)) !== undefined
  return fetchBy(isProxied ? await systemAgent() : undefined, address, init)
}

/**
 * The way of agent programs, which know of a proxy only from the environment. Nothing when they would go directly.
 * Whoever asks a model service on their behalf goes the same way: it may be the only one, and another address would
 * look like another user.
 */
export async function programsWay(address: string): Promise<Dispatcher | undefined> {
  const { host, port, isHere } = targetOf(address)
  return isHere || !systemProxyFor(host, port, process.env) ? undefined : systemAgent()
}

export const fetchAsPrograms = async (address: string, init: RequestInit = {}): Promise<Response> =>
  fetchBy(await programsWay(address), address, init)
