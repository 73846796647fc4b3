// An HTTP proxy on loopback whose only way out of the local network is the user's proxy. Agent programs speak no SOCKS, and
// this way the proxy's password stays out of their environment. Other people on the machine get nothing from it.

import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, request, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { type Duplex, pipeline } from 'node:stream'
import {
  authorization,
  connectToProxy,
  dial,
  networkReason,
  type ProxyServer,
  splitAddress,
  withoutBrackets,
} from '#main/base/http'
import { isOwnClient } from '#shared/platform'
import { connectInside, type Target } from './inside.ts'
import type { RunningTunnel } from './tunnel.ts'

/** Headers that describe one connection and are not passed on to the next. */
const HOP_HEADERS = ['connection', 'keep-alive', 'proxy-connection', 'proxy-authorization', 'proxy-authenticate']

const passedOn = (headers: IncomingHttpHeaders) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !HOP_HEADERS.includes(name)))

/** A broken connection ends both of its sides, which is all that there is to do. */
const ignore = () => {}

/** Rejects with the system's error when the port cannot be had. */
export async function startForwarder(proxy: ProxyServer, port: number): Promise<RunningTunnel> {
  const sockets = new Set<Duplex>()
  let lastFailure: string | undefined

  function keep(socket: Duplex) {
    sockets.add(socket)
    socket.on('error', ignore).once('close', () => sockets.delete(socket))
  }

  async function open(connect: () => Promise<Socket>, client: Duplex): Promise<Socket | undefined> {
    try {
      const upstream = await connect()
      lastFailure = undefined
      keep(upstream)
      if (!client.destroyed) return upstream
      upstream.destroy()
    } catch (error) {
      lastFailure = networkReason(error)
    }
  }

  async function tunnel({ url = '', socket }: IncomingMessage, client: Duplex, head: Buffer) {
    const refuse = (status: string) => client.end(`HTTP/1.1 ${status}\r\n\r\n`, () => client.destroy())
    if (!(await isOwnClient(socket))) return void refuse('403 Forbidden')
    const reach = async (target: Target) => (await connectInside(target)) ?? dial(proxy, target)
    const upstream = await open(async () => reach(splitAddress(url)), client)
    if (!upstream) return void refuse('502 Bad Gateway')
    client.write('HTTP/1.1 200 Connection Established\r\n\r\n')
    upstream.write(head)
    pipeline(client, upstream, ignore)
    pipeline(upstream, client, ignore)
  }

  async function forward(asked: IncomingMessage, answer: ServerResponse) {
    const { url = '', method, headers } = asked
    if (!(await isOwnClient(asked.socket))) return void answer.writeHead(403).end()
    if (!url.startsWith('http://') || !URL.canParse(url)) return void answer.writeHead(400).end()
    const { hostname, port: targetPort, pathname, search } = new URL(url)
    const target = { host: withoutBrackets(hostname), port: Number(targetPort) || 80 }
    const inside = await connectInside(target)
    // An HTTP proxy gets the request as it is: many allow tunnels to the port of HTTPS only.
    const asItIs = !inside && proxy.kind !== 'socks5'
    const upstream = await open(
      async () => inside ?? (asItIs ? connectToProxy(proxy) : dial(proxy, target)),
      asked.socket,
    )
    if (!upstream) return void answer.writeHead(502).end()
    answer.once('close', () => upstream.destroy())
    const passed = request({
      method,
      path: asItIs ? url : pathname + search,
      headers: { ...passedOn(headers), ...(asItIs && authorization(proxy)) },
      createConnection: () => upstream,
    })
    passed.on('error', () => answer.destroy())
    passed.once('response', (response) => {
      try {
        answer.writeHead(response.statusCode ?? 502, passedOn(response.headers))
        pipeline(response, answer, ignore)
      } catch {
        answer.destroy() // a status that HTTP does not have
      }
    })
    asked.pipe(passed)
  }

  // No time limit for a request: uploads take as long as they take.
  const server = createServer({ requestTimeout: 0 }, (asked, answer) =>
    forward(asked, answer).catch(() => answer.destroy()),
  )
  server.on('connection', keep).on('connect', tunnel)
  await once(server.listen(port, '127.0.0.1'), 'listening')
  server.on('error', (error) => console.error('[network] forwarder:', error))

  return {
    mode: 'direct',
    reach: async () => void (await connectToProxy(proxy)).destroy(),
    lastFailure: () => lastFailure,
    async stop() {
      const closed = once(server.close(), 'close')
      for (const socket of sockets) socket.destroy()
      await closed
    },
  }
}
