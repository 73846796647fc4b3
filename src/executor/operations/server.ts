import { randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'
import { open, rename } from 'node:fs/promises'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { configuration } from '#main/base/platform'
import { isRecord, messageOf, textOnly } from '#shared/base'
import { PRIVATE_FILE } from '#shared/platform'
import { type ExecutionRequest, type ExecutorEndpoint, Frames, frameOf, MAX_FRAME } from '#shared/team/executor'
import type { ExecutionCoordinator } from './coordinator.ts'

/** One main process needs one connection. */
const MOST_CONNECTIONS = 8
const MOST_IN_FLIGHT = 8
const HELLO_MS = 3000
const MOST_ERROR = 2000
const REQUEST_ID = /^[0-9a-f-]{36}$/i

type Params = Record<string, unknown>
type Method = (params: Params) => unknown
/** Serves what isn't a matter of operations. */
export type ExtraMethods = (method: string, params: Params) => Promise<unknown>

function equal(a: unknown, b: string): boolean {
  if (typeof a !== 'string') return false
  const [given, expected] = [Buffer.from(a), Buffer.from(b)]
  return given.length === expected.length && timingSafeEqual(given, expected)
}

const idOf = ({ id }: Params) => textOnly(id) ?? ''

/** The executor's door: on loopback, and only for whoever can read the endpoint's file. */
export class ExecutionServer {
  /** When somebody last tried to connect, also in vain. */
  lastAttemptAt = 0

  private readonly sockets = new Set<Socket>()
  private readonly server = createServer({ noDelay: true }, (socket) => this.serve(socket))
  private readonly methods: Record<string, Method>
  private endpoint?: ExecutorEndpoint

  constructor(
    private readonly coordinator: ExecutionCoordinator,
    private readonly extra: ExtraMethods = () => Promise.reject(new Error('Неизвестный метод исполнителя')),
  ) {
    const { store } = coordinator
    this.methods = {
      'operations.accept': ({ id, scope, kind, input }) =>
        coordinator.accept({ id, scope, kind, input } as ExecutionRequest),
      'operations.get': (params) => store.get(idOf(params)) ?? null,
      'operations.list': ({ scope }) => store.list(textOnly(scope)),
      'operations.reconcile': (params) => coordinator.reconcile(idOf(params)),
      'operations.review': ({ digest, confirmed, ...params }) =>
        coordinator.review(idOf(params), textOnly(digest) ?? '', confirmed === true),
      'operations.cancel': ({ confirmed, ...params }) => coordinator.cancel(idOf(params), confirmed === true),
      events: ({ after = 0, limit = 250 }) => store.events(Number(after), Number(limit)),
    }
  }

  get connections(): number {
    return this.sockets.size
  }

  async listen(): Promise<ExecutorEndpoint> {
    if (this.endpoint) return this.endpoint
    await new Promise<void>((resolve, reject) => {
      this.server.once('error', reject)
      this.server.listen(0, '127.0.0.1', resolve)
    })
    const endpoint: ExecutorEndpoint = {
      version: 1,
      host: '127.0.0.1',
      port: (this.server.address() as AddressInfo).port,
      token: randomBytes(32).toString('hex'),
      instance: randomUUID(),
      pid: process.pid,
      app: configuration.build,
    }
    this.endpoint = endpoint
    await this.publish(endpoint)
    return endpoint
  }

  async close(): Promise<void> {
    for (const socket of this.sockets) socket.destroy()
    this.server.close()
    await this.coordinator.close()
  }

  private async publish(endpoint: ExecutorEndpoint) {
    const path = join(this.coordinator.store.directory, 'endpoint.json')
    const draft = `${path}.${endpoint.instance}.tmp`
    const file = await open(draft, 'wx', PRIVATE_FILE)
    try {
      await file.writeFile(JSON.stringify(endpoint))
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(draft, path)
  }

  private serve(socket: Socket) {
    this.lastAttemptAt = Date.now()
    socket.on('error', () => {}) // its close follows
    if (this.sockets.size >= MOST_CONNECTIONS) {
      socket.destroy()
      return
    }
    this.sockets.add(socket)
    const frames = new Frames()
    const connection = { isKnown: false, inFlight: 0 }
    // After a time in which this process stood still the hello may be there, and is read only behind the timers.
    const refuse = () => setImmediate(() => connection.isKnown || socket.destroy())
    const deadline = setTimeout(refuse, HELLO_MS)
    socket.on('close', () => {
      clearTimeout(deadline)
      this.sockets.delete(socket)
    })

    const reply = (frame: object) => {
      if (socket.destroyed) return
      if (socket.writableLength > MAX_FRAME) throw new Error('response_limit')
      socket.write(frameOf(frame))
    }
    const answer = async (id: string, method: string, params: Params) => {
      const frame = await this.call(method, params).then(
        (result) => ({ id, result: result ?? null }),
        (error: unknown) => ({ id, error: messageOf(error).slice(0, MOST_ERROR) || 'Ошибка исполнителя' }),
      )
      connection.inFlight--
      reply(frame)
    }
    const take = (frame: unknown) => {
      if (!isRecord(frame) || typeof frame.id !== 'string' || !REQUEST_ID.test(frame.id)) throw new Error('frame')
      if (++connection.inFlight > MOST_IN_FLIGHT) throw new Error('in_flight')
      const { id } = frame
      const method = textOnly(frame.method) ?? ''
      const params = isRecord(frame.params) ? frame.params : {}
      if (connection.isKnown) {
        answer(id, method, params).catch(() => socket.destroy())
        return
      }
      const { endpoint } = this
      if (method !== 'hello' || params.version !== 1 || !endpoint || !equal(params.token, endpoint.token)) {
        throw new Error('hello')
      }
      clearTimeout(deadline)
      connection.isKnown = true
      connection.inFlight--
      reply({ id, result: { version: 1, instance: endpoint.instance } })
    }
    socket.on('data', (chunk) => {
      try {
        // A client that has broken the rules is gone, and so are its other requests.
        for (const frame of frames.push(chunk)) if (!socket.destroyed) take(frame)
      } catch {
        socket.destroy()
      }
    })
  }

  private async call(method: string, params: Params): Promise<unknown> {
    const own = Object.hasOwn(this.methods, method) ? this.methods[method] : undefined
    return own ? own(params) : this.extra(method, params)
  }
}
