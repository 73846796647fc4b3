import { connect, type Socket } from 'node:net'
import { isRecord, withDeadline } from '#shared/base'
import {
  type ExecutionEvents,
  type ExecutionOperation,
  type ExecutionRequest,
  type ExecutionSummary,
  type ExecutorEndpoint,
  Frames,
  frameOf,
} from '#shared/team/executor'

const CONNECT_MS = 3000
const CALL_MS = 30_000
const TOKEN = /^[0-9a-f]{64}$/i

/** The executor's own answer. Any other failure leaves open whether the request has reached it. */
export class ExecutorRefusal extends Error {}

const MOST_AT_ONCE = 8

interface Waiting {
  resolve(result: unknown): void
  reject(error: Error): void
}

export const LOST = 'Связь с исполнителем потеряна. Команда не повторяется; проверьте её прежний ID после подключения.'

/** One connection. It never sends anything twice. */
class Link {
  isOpen = true
  private readonly waiting = new Map<string, Waiting>()
  private readonly unsent: { id: string; frame: string }[] = []
  private inFlight = 0

  constructor(private readonly socket: Socket) {
    const frames = new Frames()
    socket.on('data', (chunk) => {
      try {
        for (const frame of frames.push(chunk)) this.take(frame)
      } catch {
        socket.destroy()
      }
    })
    socket.on('close', () => {
      this.isOpen = false
      const error = new Error(LOST)
      for (const { reject } of this.waiting.values()) reject(error)
      this.waiting.clear()
    })
  }

  call(method: string, params: unknown, timeoutMs: number): Promise<unknown> {
    const id = crypto.randomUUID()
    const answer = new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject })
      try {
        this.unsent.push({ id, frame: frameOf({ id, method, params }) })
        this.send()
      } catch {
        reject(new Error('Запрос не отправлен; проверьте соединение и ID операции'))
      }
    })
    const onLate = () => {
      throw new Error('Ответ исполнителя не получен. Не повторяйте действие с новым ID; сверьте прежнюю операцию.')
    }
    return withDeadline(answer, timeoutMs, onLate).finally(() => this.waiting.delete(id))
  }

  close() {
    this.isOpen = false
    this.socket.destroy()
  }

  /** The executor closes a connection that asks more than it may at once. */
  private send() {
    while (this.inFlight < MOST_AT_ONCE) {
      const next = this.unsent.shift()
      if (!next) return
      if (!this.waiting.has(next.id)) continue // its time had run out
      this.inFlight++
      this.socket.write(next.frame)
    }
  }

  private take(frame: unknown) {
    if (!isRecord(frame) || typeof frame.id !== 'string') return
    this.inFlight--
    this.send()
    const call = this.waiting.get(frame.id) // absent when the answer comes too late
    if (typeof frame.error === 'string') call?.reject(new ExecutorRefusal(frame.error))
    else call?.resolve(frame.result)
  }
}

async function openSocket({ host, port }: ExecutorEndpoint): Promise<Socket> {
  const socket = connect({ host, port, noDelay: true })
  const connected = new Promise<boolean>((resolve) => {
    socket.once('connect', () => resolve(true)).on('error', () => resolve(false))
  })
  if (await withDeadline(connected, CONNECT_MS, () => false)) return socket
  socket.destroy()
  throw new Error('Исполнитель недоступен')
}

function checkEndpoint({ version, host, port, token }: ExecutorEndpoint) {
  const isPort = Number.isInteger(port) && port >= 1024 && port <= 65_535
  if (version !== 1 || host !== '127.0.0.1' || !isPort || typeof token !== 'string' || !TOKEN.test(token)) {
    throw new Error('Некорректный адрес локального исполнителя')
  }
}

export class ExecutionClient {
  private link?: Link

  get connected(): boolean {
    return this.link?.isOpen ?? false
  }

  async connect(endpoint: ExecutorEndpoint): Promise<{ instance: string }> {
    checkEndpoint(endpoint)
    this.disconnect()
    const link = new Link(await openSocket(endpoint))
    const { token, instance } = endpoint
    const hello = await link.call('hello', { version: 1, token }, CONNECT_MS).catch((error) => {
      link.close()
      throw error
    })
    if (!isRecord(hello) || hello.version !== 1 || hello.instance !== instance) {
      link.close()
      throw new Error('Владелец исполнителя сменился; перечитайте endpoint')
    }
    this.link = link
    return { instance }
  }

  async call(method: string, params: unknown = {}, timeoutMs = CALL_MS): Promise<unknown> {
    if (!this.link?.isOpen) throw new Error('Нет соединения с исполнителем')
    return this.link.call(method, params, timeoutMs)
  }

  accept = (request: ExecutionRequest) => this.call('operations.accept', request) as Promise<ExecutionOperation>
  get = (id: string) => this.call('operations.get', { id }) as Promise<ExecutionOperation | null>
  list = () => this.call('operations.list') as Promise<ExecutionSummary[]>
  events = (after: number, limit: number) => this.call('events', { after, limit }) as Promise<ExecutionEvents>
  reconcile = (id: string) => this.call('operations.reconcile', { id }) as Promise<ExecutionOperation>
  review = (id: string, digest: string, confirmed: boolean) =>
    this.call('operations.review', { id, digest, confirmed }) as Promise<ExecutionOperation>

  disconnect(): void {
    this.link?.close()
    this.link = undefined
  }
}
