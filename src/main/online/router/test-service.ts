import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

type Json = Record<string, unknown>

export interface ChatRequest {
  key: string
  body: Json & { model: string; stream?: boolean; messages: Json[] }
  /** How the answer ended: false when the client broke it off. */
  completed: Promise<boolean>
}

const MODELS = [
  {
    id: 'vendor/large',
    label: 'Large',
    in_kop_per_mtok: 30_000,
    out_kop_per_mtok: 150_000,
    max_output: 16_000,
    live: true,
  },
  { id: 'vendor/old', label: 'Old', live: false },
  { id: 'anthropic/claude-haiku-5.5', label: 'Haiku', max_output: 8192, live: true, featured: true },
]

/** A piece of a streamed answer, as the service sends it. */
export const sse = (piece: unknown): string => `data: ${typeof piece === 'string' ? piece : JSON.stringify(piece)}\n\n`
export const chunk = (delta: object, finish_reason: string | null = null): string =>
  sse({ object: 'chat.completion.chunk', choices: [{ index: 0, delta, finish_reason }] })

/** Plays the model router: its web API with keys and balance, and its models. */
export async function startRouterService() {
  const calls: Json[] = []
  const chats: ChatRequest[] = []
  let keys = 0
  const service = {
    url: '',
    /** The web API. */
    api: '',
    /** Each call of the web API. */
    calls,
    chats,
    balance: 100 as unknown,
    models: MODELS as unknown,
    /** Keys issued before are refused. */
    refuseKeys() {
      accepted = 'none'
    },
    /** For an application's key. */
    env: {} as object,
    /** Off: every key is refused. */
    takesKeys: true,
    /** What the web API answers instead, as status and body. */
    failure: undefined as [number, object] | undefined,
    answer: (_request: ChatRequest, response: ServerResponse): unknown =>
      response
        .writeHead(200, { 'content-type': 'text/event-stream' })
        .end(chunk({ content: 'Готово' }) + chunk({}, 'stop') + sse('[DONE]')),
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
  let accepted = ''

  function act(call: Json): object {
    const base_url = `${service.url}/v1`
    const { action } = call
    if (action === 'status') return { ok: true, balance_kop: service.balance, models: service.models, base_url }
    if (action === 'desktop_revoke') return { ok: true }
    const key = `yr_device-${++keys}`
    if (action === 'desktop_key') accepted = key
    return { ok: true, key, key_id: keys, base_url, env: service.env }
  }

  const server = createServer(async (request, response) => {
    const text = Buffer.concat(await request.toArray()).toString()
    const json = (status: number, value: object) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
    if (request.method === 'HEAD') return response.end()
    if (request.url === '/api/router.php') {
      const call = JSON.parse(text)
      calls.push(call)
      return service.failure ? json(...service.failure) : json(200, act(call))
    }
    const key = request.headers.authorization?.replace('Bearer ', '') ?? ''
    if (key !== accepted || !service.takesKeys) return json(401, { error: { message: 'unknown key' } })
    if (request.url === '/v1/models') return json(200, { data: service.models })
    const completed = new Promise<boolean>((resolve) => response.on('close', () => resolve(response.writableFinished)))
    const chat = { key, body: JSON.parse(text), completed }
    chats.push(chat)
    service.answer(chat, response)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  service.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  service.api = `${service.url}/api/router.php`
  return service
}

export type RouterService = Awaited<ReturnType<typeof startRouterService>>
