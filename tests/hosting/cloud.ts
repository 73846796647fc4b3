import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'

interface Call {
  method: string
  path: string
  key?: string
  body: Record<string, unknown>
}

/** How the cloud answers a question: not at all, with an error, with nonsense, or as if the user had no server. */
export type CloudMood = 'well' | 'hangs' | 'fails' | 'babbles' | 'forgets'

/**
 * Plays the cloud that rents servers, and the account's service that lets a user into it. `host`: the address of every
 * rented server.
 */
export async function startCloud(host = '10.77.0.2') {
  const calls: Call[] = []
  const services: Record<string, unknown>[] = []
  const payments = new Map<string, { status: string; amount: number; hostname?: unknown }>()
  /** What each idempotency key was answered. */
  const answered = new Map<string, unknown>()
  let token = `ylt_${randomUUID()}`
  let available = 1_000_000
  /** Requests whose answer is lost after they have been done. */
  let lost = 0
  let mode = 'live'
  let mood = (): CloudMood => 'well'

  const rent = (hostname: unknown) => {
    const service = {
      id: randomUUID(),
      hostname,
      ipv4: host as string | null,
      status: 'active',
      appsDomain: '',
      planName: 'S',
      cpu: 1,
      memoryMb: 1024,
      diskGb: 20,
      location: 'de',
      billingMode: 'monthly',
      monthlyPrice: 50_000,
      hourlyPrice: 70,
      autoRenew: true,
      powerState: 'running',
    }
    services.push(service)
    return service
  }

  const quotes = new Map<string, Record<string, unknown>>()
  const askFor = (amount: number, hostname?: unknown) => {
    const id = randomUUID()
    payments.set(id, { status: 'pending', amount, hostname })
    return { id, amount, mode, confirmationUrl: `https://pay.example.org/${id}` }
  }
  /** The user has paid: what he ordered is being made until somebody has asked for it once. */
  const settle = (id: string) => {
    const payment = payments.get(id)
    if (payment?.status !== 'pending') return
    payment.status = 'paid'
    if (payment.hostname) Object.assign(rent(payment.hostname), { status: 'pending', ipv4: null })
    else available += payment.amount
  }
  const listServices = () => {
    const listed = structuredClone(services)
    for (const service of services) {
      if (service.status === 'pending') Object.assign(service, { status: 'active', ipv4: host })
    }
    return listed
  }

  const handlers: Record<string, (call: Call, path: string) => unknown> = {
    'GET /v1/desktop/overview': () => ({
      mode,
      salesOpen: true,
      account: { email: 'anna@example.org' },
      wallet: { available },
      services: listServices(),
    }),
    'GET /v1/catalog': () => [
      {
        id: 'p1',
        name: 'S',
        cpu: 1,
        memoryMb: 1024,
        diskGb: 20,
        locations: ['de'],
        monthlyPrice: 50_000,
        hourlyPrice: 70,
      },
    ],
    'POST /v1/quotes': ({ body }) => {
      const id = randomUUID()
      quotes.set(id, body)
      return { id }
    },
    'POST /v1/orders/checkout': ({ body }) => {
      const price = 50_000
      const { hostname } = quotes.get(String(body.quoteId)) ?? {}
      if (available < price) return { kind: 'payment', payment: askFor(price - available, hostname) }
      available -= price
      return { kind: 'order', service: rent(hostname) }
    },
    'POST /v1/payments/intent': ({ body }) => askFor(Number(body.amount)),
    'POST /v1/payments/sandbox-confirm': ({ body }) => {
      settle(String(body.paymentId))
      return {}
    },
    'DELETE /v1/desktop/token': () => {
      token = `ylt_${randomUUID()}`
      return {}
    },
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { method = 'GET', url = '/', headers } = request
    const body = method === 'POST' ? ((await json(request)) as Record<string, unknown>) : {}
    const say = (status: number, said: unknown) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(said))
    if (url === '/account') {
      token = `ylt_${randomUUID()}`
      const expiresAt = new Date(Date.now() + 30 * 86_400_000).toISOString()
      return say(200, { ok: true, data: { token, expiresAt } })
    }
    const key = headers['idempotency-key'] as string | undefined
    const call = { method, path: url, key, body }
    calls.push(call)
    if (headers.authorization !== `Bearer ${token}`) return say(401, { code: 'TOKEN', message: 'Доступ устарел' })
    if (method === 'GET') {
      const now = mood()
      if (now === 'hangs') return
      if (now === 'fails') return say(503, {})
      if (now === 'babbles') return response.writeHead(200).end('<html>Войдите в сеть</html>')
      if (now === 'forgets') return say(200, { mode, salesOpen: true, account: {}, wallet: {}, services: [] })
    }
    const payment = payments.get(url.replace('/v1/payments/', ''))
    const handle = handlers[`${method} ${url}`]
    if (method === 'GET' && payment) return say(200, { status: payment.status })
    if (!handle) return say(url.endsWith('/actions') ? 200 : 404, {})
    const said = (key && answered.get(key)) || handle(call, url)
    if (key) answered.set(key, said)
    if (key && lost > 0) {
      lost--
      if (lost % 2) return request.socket.destroy()
      // The connection may also break within the answer.
      return response.writeHead(200).write('{', () => request.socket.destroy())
    }
    return say(200, said)
  }

  const server = createServer((request, response) => void answer(request, response))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return {
    address,
    calls,
    services,
    payments,
    rent,
    /** What an application needs to find it. */
    environment: {
      YELTO_CLOUD_URL: address,
      YELTO_OSTREL_API: `${address}/account`,
      YELTO_PAYMENT_HOSTS: 'pay.example.org',
    },
    /** The user pays whatever he was asked for. */
    payAll: () => [...payments.keys()].forEach(settle),
    setMoney: (kopecks: number) => {
      available = kopecks
    },
    setMode: (now: 'live' | 'sandbox') => {
      mode = now
    },
    /** Decides for each question how it is answered. */
    setMood: (next: () => CloudMood) => {
      mood = next
    },
    /** Does the next requests that have a key, and drops their answers. */
    loseAnswers: (count: number) => {
      lost = count
    },
    /** The account's access is no longer valid. */
    revoke: () => {
      token = `ylt_${randomUUID()}`
    },
    close() {
      // Also those that were never answered.
      server.closeAllConnections()
      return new Promise((resolve) => server.close(resolve))
    },
  }
}
