import { createServer } from 'node:http'
import { connect } from 'node:net'
import type { Duplex } from 'node:stream'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { createPlanner, type PlanDeps } from './plan.ts'
import { connectToService, fetchBySystemProxy } from './service-requests.ts'
import { closeServer, listenOn, startTarget } from './testing.ts'
import { requestBy } from './tunnels/request.ts'

afterEach(() => vi.unstubAllEnvs())

/** The system's proxy, which leads to this target whatever it is asked for. */
async function startProxy(target: string) {
  const { hostname, port } = new URL(target)
  const asked: string[] = []
  const clients: Duplex[] = []
  const proxy = createServer().on('connect', ({ url }, client) => {
    asked.push(url!)
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    const socket = connect(Number(port), hostname)
    client.pipe(socket).pipe(client)
    clients.push(client)
  })
  vi.stubEnv('ALL_PROXY', `http://127.0.0.1:${await listenOn(proxy)}`)
  vi.stubEnv('HTTP_PROXY', '')
  vi.stubEnv('HTTPS_PROXY', '')
  onTestFinished(async () => {
    for (const client of clients) client.destroy()
    await closeServer(proxy)
  })
  return asked
}

test('a form arrives whole by the proxy too', async () => {
  const service = await startTarget(async (request, response) => {
    const { headers } = request
    const body = new Response(Buffer.concat(await request.toArray()), {
      headers: { 'content-type': headers['content-type']! },
    })
    const form = await body.formData()
    response.end(`${headers.authorization} ${form.get('language')} ${await (form.get('file') as File).text()}`)
  })
  onTestFinished(service.close)
  await startProxy(service.url)
  const form = new FormData()
  form.append('language', 'ru')
  form.append('file', new Blob(['звук']), 'speech.wav')
  const options = { method: 'POST', headers: { Authorization: 'Bearer x' }, body: form }
  expect(await (await fetchBySystemProxy('http://service.test/form', options)).text()).toBe('Bearer x ru звук')
})

test('a service is asked by the proxy of the system, and this computer directly', async () => {
  const target = await startTarget()
  onTestFinished(target.close)
  const asked = await startProxy(target.url)
  vi.stubEnv('NO_PROXY', 'direct.test')
  expect(await connectToService('ws://direct.test/ws')).toBeUndefined()
  expect(await connectToService('ws://localhost/ws')).toBeUndefined()
  expect(await connectToService('ws://app.localhost/ws')).toBeUndefined()
  expect(await (await fetchBySystemProxy(target.url)).text()).toBe('ответ цели')
  expect(asked).toEqual([])
  expect(await (await fetchBySystemProxy('http://service.test:81/x')).text()).toBe('ответ цели')
  expect(asked).toEqual(['service.test:81'])
})

test('who asks a model service for a program goes by the proxy that the program goes by', async () => {
  const target = await startTarget()
  onTestFinished(target.close)
  const asked = await startProxy(target.url)
  const read = () => ({ accounts: [], policy: {} })
  const deps = { file: { read }, routeOf: async () => ({ way: 'direct' }) } as unknown as PlanDeps
  const usage = await createPlanner(deps).fetchForProvider('codex', 'http://vendor.test:82/usage')
  expect(await usage?.text()).toBe('ответ цели')
  const signal = AbortSignal.timeout(10_000)
  const { body } = await requestBy({}, 'http://vendor.test:83/chat', { method: 'GET', signal })
  expect(await body.text()).toBe('ответ цели')
  expect(asked).toEqual(['vendor.test:82', 'vendor.test:83'])
})
