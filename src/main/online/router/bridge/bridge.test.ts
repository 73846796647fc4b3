import { once } from 'node:events'
import { request } from 'node:http'
import Anthropic from '@anthropic-ai/sdk'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { requestBy } from '#main/programs/network'
import { chunk, type RouterService, sse, startRouterService } from '../test-service.ts'
import { createRouterBridge, type RouterBridge } from './bridge.ts'

let service: RouterService
let bridge: RouterBridge
let client: Anthropic
let turns = 0
let silenceMs: number | undefined
const keys: string[] = []

const issueKey = async () => {
  const answer = await fetch(service.api, { method: 'POST', body: '{"action":"desktop_key"}' })
  const { key } = (await answer.json()) as { key: string }
  keys.push(key)
  return key
}

/** A busy machine may need a second for an answer: only who waits for none gives up early. */
async function open(headersTimeoutMs?: number) {
  await bridge?.close()
  bridge = createRouterBridge({
    token: () => 'local-token',
    upstream: () => `${service.url}/v1`,
    way: async () => ({}),
    request: (way, url, wanted) => requestBy(way, url, wanted, silenceMs),
    key: async () => keys.at(-1) ?? issueKey(),
    refreshKey: issueKey,
    model: (requested) => ({ id: requested ?? 'chosen', maxOutput: 500 }),
    listModels: () => [{ id: 'cached', label: '' }],
    onTurn: () => turns++,
    claudeOnly: true,
    userAgent: 'YeltoCode/test',
    headersTimeoutMs,
  })
  await bridge.listen(0)
  client = new Anthropic({
    baseURL: `http://127.0.0.1:${bridge.port()}`,
    apiKey: 'local-token',
    maxRetries: 0,
    defaultHeaders: { 'x-app': 'cli' },
  })
}

beforeEach(async () => {
  service = await startRouterService()
  turns = 0
  silenceMs = undefined
  keys.length = 0
  await open()
})
afterEach(async () => {
  await bridge.close()
  service.close()
})

/** What the client's own vendor allows: a conversation may go on there. */
const ownId = expect.stringMatching(/^[\w-]+$/)

const ask: Anthropic.MessageCreateParamsNonStreaming = {
  model: 'm',
  max_tokens: 1000,
  messages: [{ role: 'user', content: 'Привет' }],
}

test('the official client reads a streamed answer with text and two tool calls', async () => {
  const call = (index: number, name: string, args: string) => ({
    tool_calls: [{ index, id: `functions.${name}:${index}`, function: { name, arguments: args } }],
  })
  service.answer = (_, response) => {
    response.writeHead(200)
    for (const piece of [
      chunk({ content: 'При' }),
      chunk({ content: 'вет' }),
      chunk(call(0, 'Read', '')),
      chunk({ tool_calls: [{ index: 0, function: { arguments: '{"p":1}' } }] }),
      chunk(call(1, 'List', '{}')),
      chunk({ content: 'потом' }, 'tool_calls'),
      sse({ choices: [], usage: { prompt_tokens: 12, completion_tokens: 7 } }),
      sse('[DONE]'),
    ])
      response.write(piece)
    response.end()
  }
  const message = await client.messages.stream(ask).finalMessage()
  expect(message).toMatchObject({
    model: 'm',
    stop_reason: 'tool_use',
    usage: { input_tokens: 12, output_tokens: 7 },
    content: [
      { type: 'text', text: 'Привет' },
      { type: 'tool_use', id: ownId, name: 'Read', input: { p: 1 } },
      { type: 'tool_use', id: ownId, name: 'List', input: {} },
      { type: 'text', text: 'потом' },
    ],
  })
  expect(service.chats[0]?.body).toMatchObject({ model: 'm', max_tokens: 500, stream_options: { include_usage: true } })
  expect(turns).toBe(1)

  // The model sees its own ids again, though it gives the same ones in each answer.
  const given = new Set<string>()
  const messages: Anthropic.MessageParam[] = []
  for (let { role, content } = message; given.size < 4; ) {
    const results = content.flatMap((block) =>
      block.type === 'tool_use' ? { type: 'tool_result' as const, tool_use_id: block.id, content: 'r' } : [],
    )
    for (const { tool_use_id } of results) {
      expect(given).not.toContain(tool_use_id)
      given.add(tool_use_id)
    }
    messages.push({ role, content }, { role: 'user', content: results })
    ;({ role, content } = await client.messages.stream({ ...ask, messages }).finalMessage())
  }
  const ids = ['functions.Read:0', 'functions.List:1']
  const turn = [{ tool_calls: ids.map((id) => ({ id })) }, ...ids.map((tool_call_id) => ({ tool_call_id }))]
  expect(service.chats.at(-1)?.body.messages).toMatchObject([...turn, ...turn])
})

test('the official client reads a whole answer, and errors in the words of the service', async () => {
  const message = { content: 'Да', tool_calls: [{ id: 'Read:0', function: { name: 'Read', arguments: 'не JSON' } }] }
  service.answer = (_, response) =>
    response.end(JSON.stringify({ choices: [{ message, finish_reason: 'stop' }], usage: { completion_tokens: 3 } }))
  expect(await client.messages.create(ask)).toMatchObject({
    stop_reason: 'tool_use',
    content: [
      { type: 'text', text: 'Да' },
      { type: 'tool_use', id: ownId, name: 'Read', input: {} },
    ],
    usage: { input_tokens: 0, output_tokens: 3 },
  })
  service.answer = (_, response) => response.writeHead(200).end(chunk({ content: 'а' }) + sse({ error: { code: 503 } }))
  await expect(client.messages.stream(ask).finalMessage()).rejects.toThrow('HTTP 503')
  service.answer = (_, response) => response.end('{"error":{"code":503,"message":"перегружено"}}')
  await expect(client.messages.create(ask)).rejects.toThrow('перегружено')
  expect((await client.models.list()).data.map(({ id }) => id)).toContain('vendor/old')
})

const LONG = 'This model has a maximum context length is 131072 tokens. However, you requested 140000 tokens'

test.each<[number, object | string, number, string, string]>([
  [
    402,
    { error: { message: 'You can only afford 5' } },
    402,
    'billing_error',
    'Баланс Yelto Router закончился — пополните в Настройки → Yelto Router',
  ],
  [429, { error: 'тише' }, 429, 'rate_limit_error', 'Yelto Router ограничил частоту запросов, подождите минуту: тише'],
  [
    422,
    { error: { message: LONG } },
    400,
    'invalid_request_error',
    `prompt is too long: 140000 tokens > 131072 maximum (${LONG})`,
  ],
  [400, { error: { code: 'context_length_exceeded' } }, 400, 'invalid_request_error', 'prompt is too long: HTTP 400'],
  [400, { message: 'нет' }, 400, 'invalid_request_error', 'нет'],
  [500, 'упало', 500, 'api_error', 'упало'],
  [529, '', 529, 'overloaded_error', 'HTTP 529'],
  [302, '', 502, 'api_error', 'HTTP 302'],
])('status %s of the service with %j', async (status, body, sent, type, message) => {
  service.answer = (_, response) =>
    response.writeHead(status, { 'retry-after': '30' }).end(typeof body === 'string' ? body : JSON.stringify(body))
  const failure = await client.messages.create(ask).catch((error) => error)
  expect([failure.status, failure.error.error]).toEqual([sent, { type, message }])
  expect(failure.headers.get('retry-after')).toBe([429, 500, 529, 302].includes(status) ? '30' : null)
})

const send = async (method: string, path: string, headers: Record<string, string> = {}, body?: string) => {
  const options = { port: bridge.port(), method, path, headers }
  const [response] = await once(request(options).end(body), 'response')
  const text = (await response.toArray()).join('')
  return { status: response.statusCode, message: text && JSON.parse(text).error?.message }
}
const CLAUDE = { 'x-api-key': 'local-token', 'user-agent': 'claude-cli/2.1' }
const OTHER = { authorization: 'bearer local-token' }

test.each<[string, string, Record<string, string>, string | undefined, number, string]>([
  ['HEAD', '/any', {}, undefined, 200, ''],
  ['GET', '/api/hello', {}, undefined, 200, ''],
  ['HEAD', '/any', { host: 'evil.example' }, undefined, 403, ''],
  [
    'GET',
    '/v1/models',
    { host: 'localhost:1' },
    undefined,
    401,
    'Мост Yelto Router: неверный локальный токен. Перезапустите панель.',
  ],
  [
    'GET',
    '/v1/models',
    { 'x-api-key': 'local' },
    undefined,
    401,
    'Мост Yelto Router: неверный локальный токен. Перезапустите панель.',
  ],
  [
    'POST',
    '/v1/messages',
    OTHER,
    '{}',
    403,
    'Мост Yelto Router отвечает только Claude Code. Приложению проекта нужен свой ключ (например, из .env).',
  ],
  ['GET', '/v1/x/?a', CLAUDE, undefined, 404, 'Мост Yelto Router не знает GET /v1/x'],
  ['POST', '/v1/messages/', CLAUDE, '[1]', 400, 'Тело запроса — не JSON-объект'],
  [
    'POST',
    '/v1/messages',
    CLAUDE,
    '{"tools":[{"type":"web_search_1"}]}',
    400,
    'Поиск в интернете через Yelto Router недоступен',
  ],
])('%s %s with %j and %s', async (method, path, headers, body, status, message) => {
  const answer = await send(method, path, headers, body)
  expect([answer.status, answer.message || '']).toEqual([status, message])
  expect(service.chats).toEqual([])
})

test('a request of more than 64 MB is refused, and the client hears why', async () => {
  const answer = await send('POST', '/v1/messages', CLAUDE, `{"a":"${'x'.repeat(64 * 1024 * 1024)}"}`)
  expect([answer.status, answer.message]).toEqual([413, 'Запрос больше 64 МБ'])
})

test('when the client leaves, the request to the service ends', async () => {
  service.answer = (_, response) => response.writeHead(200).write(chunk({ content: 'а' }))
  const leaving = new AbortController()
  const stream = await client.messages.create({ ...ask, stream: true }, { signal: leaving.signal })
  for await (const { type } of stream) if (type === 'content_block_delta') leaving.abort()
  expect(await service.chats[0]?.completed).toBe(false)
  expect(turns).toBe(0)
})

test('a refused key is replaced once, and not again for five minutes', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  await client.messages.create({ ...ask, stream: true })
  service.refuseKeys()
  await client.messages.create({ ...ask, stream: true })
  expect(keys).toHaveLength(2)

  service.takesKeys = false
  const refused = () => client.messages.create(ask).catch((error) => error.error.error.message)
  expect(await refused()).toBe(
    'Yelto Router не принял ключ устройства: unknown key. Откройте Настройки → Yelto Router.',
  )
  await refused()
  expect(keys).toHaveLength(3)
  vi.setSystemTime(Date.now() + 5 * 60_000)
  await refused()
  expect(keys).toHaveLength(4)
})

test('a service that does not answer, or cannot be reached, is told apart', async () => {
  service.answer = () => {}
  await open(500)
  const failure = await client.messages.create(ask).catch((error) => error)
  expect([failure.status, failure.headers.get('retry-after')]).toEqual([529, '2'])
  await open()
  service.close()
  const { error } = await client.messages.create(ask).catch((failed) => failed)
  expect(error.error).toEqual({ type: 'api_error', message: 'Yelto Router недоступен: соединение отклонено' })
  expect((await client.models.list()).data).toMatchObject([{ id: 'cached', display_name: 'cached' }])
})

test('OpenCode gets the answers as they are, and an answer that breaks does not look complete', async () => {
  const url = `http://127.0.0.1:${bridge.port()}/v1/chat/completions`
  const post = (stream: boolean) =>
    fetch(url, { method: 'POST', headers: OTHER, body: `{"stream":${stream}, "own":1}` })
  const whole = await post(true)
  expect([whole.headers.get('content-type'), await whole.text()]).toEqual([
    'text/event-stream',
    chunk({ content: 'Готово' }) + chunk({}, 'stop') + sse('[DONE]'),
  ])
  expect(service.chats[0]?.body).toEqual({ stream: true, own: 1 })
  service.answer = (_, response) => response.writeHead(418).end('{"own":"error"}')
  expect(await (await post(false)).json()).toEqual({ own: 'error' })
  service.answer = (_, response) => response.writeHead(200).write('data: ', () => response.destroy())
  await expect(post(true).then((broken) => broken.text())).rejects.toThrow()
  expect(turns).toBe(1)
})

test('a stream that breaks ends in an error', async () => {
  service.answer = (_, response) =>
    response.writeHead(200).write(chunk({ content: 'а' }), () => setImmediate(() => response.destroy()))
  const failed = client.messages.stream(ask).finalMessage()
  await expect(failed).rejects.toThrow('Соединение с Yelto Router оборвалось: соединение оборвано')
})

test('a stream that falls silent ends in an error', async () => {
  silenceMs = 200
  service.answer = (_, response) => response.writeHead(200).write(chunk({ content: 'а' }))
  const failed = client.messages.stream(ask).finalMessage()
  await expect(failed).rejects.toThrow('Соединение с Yelto Router оборвалось: сервер замолчал')
})
