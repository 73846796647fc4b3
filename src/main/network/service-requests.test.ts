import { createServer } from 'node:http'
import { connect } from 'node:net'
import type { Duplex } from 'node:stream'
import { afterEach, expect, test, vi } from 'vitest'
import { connectToService, fetchBySystemProxy } from './service-requests.ts'
import { closeServer, listenOn, startTarget } from './testing.ts'

afterEach(() => vi.unstubAllEnvs())

test('a service is asked by the proxy of the system, and this computer directly', async () => {
  const target = await startTarget()
  const asked: string[] = []
  const clients: Duplex[] = []
  const proxy = createServer().on('connect', ({ url }, client) => {
    asked.push(url!)
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    const { hostname, port } = new URL(target.url)
    const socket = connect(Number(port), hostname)
    client.pipe(socket).pipe(client)
    clients.push(client)
  })
  const port = await listenOn(proxy)
  vi.stubEnv('ALL_PROXY', `http://127.0.0.1:${port}`)
  vi.stubEnv('HTTP_PROXY', '')
  vi.stubEnv('HTTPS_PROXY', '')
  vi.stubEnv('NO_PROXY', 'direct.test')
  try {
    expect(await connectToService('ws://direct.test/ws')).toBeUndefined()
    expect(await connectToService('ws://localhost/ws')).toBeUndefined()
    expect(await (await fetchBySystemProxy(target.url)).text()).toBe('ответ цели')
    expect(asked).toEqual([])
    expect(await (await fetchBySystemProxy('http://service.test:81/x')).text()).toBe('ответ цели')
    expect(asked).toEqual(['service.test:81'])
  } finally {
    for (const client of clients) client.destroy()
    await closeServer(proxy)
    await target.close()
  }
})
