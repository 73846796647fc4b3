import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createEvents, messageOf, objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { bytesUpTo } from '#shared/platform'

const LOOPBACK = '127.0.0.1'
const OWN_NAMES = [LOOPBACK, 'localhost']

export interface LoopbackCall {
  method: string
  path: string
  query: URLSearchParams
  /** The JSON object of a POST; anything else counts as an empty one. */
  body: Record<string, unknown>
  header(name: string): string
  /** False once the caller has hung up. */
  callerWaits(): boolean
}

interface Answer {
  status: number
  value: unknown
}

interface LoopbackOptions {
  /** When this port is taken, the system chooses one. */
  port: number
  maxBodyBytes: number
  /** Gets only calls with the token. What it throws is answered with status 500. */
  answer(call: LoopbackCall): Answer | Promise<Answer>
}

export interface LoopbackService {
  port: number
  token: string
  stop(): void
}

/** Where the control service, the memory server and the browser's tools listen unless the port is taken. */
export const SERVICE_PORTS = [51_789, 51_790, 51_791]

const listening = new Set<number>()
const events = createEvents<{ opened: [] }>('platform')

function add(port: number) {
  listening.add(port)
  events.emit('opened')
}

/** Where the services of this process and its programs really listen; no web page may reach these. */
export const loopbackPorts = (): number[] => [...listening]

/** There is one more of them. */
export const onLoopbackPort = (listener: () => void) => events.on('opened', listener)

/** Adds the port of a program that serves this process alone, until `ended`. */
export function guardLoopbackPort(port: number, ended: Promise<unknown>): void {
  add(port)
  const forget = () => listening.delete(port)
  ended.then(forget, forget)
}

const fault = (status: number, error: string): Answer => ({ status, value: { error } })

/** A JSON service for programs of this user on this machine: they prove that with a token from an owner-only file. */
export async function startLoopbackService({ port, maxBodyBytes, answer }: LoopbackOptions): Promise<LoopbackService> {
  const token = randomBytes(24).toString('hex')

  async function route(request: IncomingMessage): Promise<Answer> {
    const header = (name: string) => textOrEmpty(request.headers[name])
    const host = header('host').split(':')[0]
    // Against DNS rebinding: a web page whose name resolves to this machine still sends that name as Host.
    if (host && !OWN_NAMES.includes(host)) return fault(403, 'недопустимый Host')
    if (!sameToken(token, header('x-yelto-token'))) return fault(401, 'неверный токен')
    const { pathname: path, searchParams: query } = new URL(request.url ?? '/', `http://${LOOPBACK}`)
    const method = request.method ?? 'GET'
    const { socket } = request
    const body = method === 'POST' ? await readBody(request, maxBodyBytes) : {}
    return answer({ method, path, query, header, body, callerWaits: () => !socket.destroyed })
  }

  const server = createServer(async (request, response) => {
    const { status, value } = await route(request).catch((error) => fault(500, messageOf(error)))
    if (response.destroyed) return
    response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8' }).end(JSON.stringify(value))
  })
  return { token, ...(await openOnLoopback(server, port)) }
}

/** Lets a server of this process listen on loopback; when the port is taken, the system chooses one. */
export async function openOnLoopback(server: Server, port: number): Promise<{ port: number; stop(): void }> {
  await listen(server, port).catch(() => listen(server, 0))
  const bound = (server.address() as AddressInfo).port
  add(bound)
  return {
    port: bound,
    stop() {
      listening.delete(bound)
      server.close()
      server.closeAllConnections()
    },
  }
}

/** Compares in constant time. */
export function sameToken(token: string, given: string): boolean {
  const [own, theirs] = [Buffer.from(token), Buffer.from(given)]
  return own.length === theirs.length && timingSafeEqual(own, theirs)
}

async function readBody(request: IncomingMessage, maxBytes: number): Promise<Record<string, unknown>> {
  const body = await bytesUpTo(request, maxBytes)
  if (!body) throw new Error('тело запроса слишком большое')
  if (body.length === 0) return {}
  const value = parsedOrNothing(body.toString('utf8'))
  if (value === undefined) throw new Error('невалидный JSON')
  return objectOrEmpty(value)
}

function listen(server: Server, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, LOOPBACK, () => {
      server.off('error', reject)
      resolve()
    })
  })
}
