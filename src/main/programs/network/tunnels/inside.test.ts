import { lookup } from 'node:dns'
import { createServer } from 'node:http'
import { beforeEach, expect, test, vi } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { connectInside, mayBeInside } from './inside.ts'

vi.mock('node:dns', async (original) => ({ ...(await original<object>()), lookup: vi.fn() }))

/** What the name server answers. */
const answers = (...addresses: string[]) =>
  vi.mocked(lookup).mockImplementation(((_host: string, _options: object, done: (...found: unknown[]) => void) =>
    done(
      null,
      addresses.map((address) => ({ address, family: 4 })),
    )) as never)

beforeEach(() => void vi.mocked(lookup).mockReset())

test.each([
  ['10.0.0.5', true],
  ['fd00::5', true],
  ['::ffff:10.0.0.5', true],
  ['8.8.8.8', false],
  ['::ffff:8.8.8.8', false],
  ['64:ff9b::808:808', false],
  ['198.18.0.7', false],
  ['staging', true],
  ['staging.shop.corp', true],
  ['api.anthropic.com', false],
  ['staging.shop.ru', true],
  ['shop.ru', false],
])('%s may be inside: %s', (host, expected) =>
  expect(mayBeInside({ host, port: 443 }, { no_proxy: '.staging.shop.ru' })).toBe(expected),
)

test('whoever keeps everything from the system’s proxies does not have every name looked up', () => {
  expect(mayBeInside({ host: 'api.anthropic.com', port: 443 }, { no_proxy: '*' })).toBe(false)
})

test('a name that also has public addresses is reached at its inside ones alone', async () => {
  const server = createServer()
  const port = await listenOn(server, '127.0.0.1')
  answers('8.8.8.8', '127.0.0.1')
  const socket = await connectInside({ host: 'staging.corp', port })
  expect(socket?.remoteAddress).toBe('127.0.0.1')
  socket?.destroy()
  await closeServer(server)
  answers('8.8.8.8')
  expect(await connectInside({ host: 'public.corp', port: 443 })).toBeUndefined()
})

test('only the first connection waits for a server behind the proxy, and once a VPN leads there the next go directly', async () => {
  const server = createServer()
  const target = { host: 'behind.corp', port: await listenOn(server, '127.0.0.1') }
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(AbortSignal.abort())
  expect(await connectInside(target)).toBeUndefined()
  timeout.mockReturnValue(new AbortController().signal) // whoever waited now would wait for ever
  expect(await connectInside(target)).toBeUndefined()
  const [, , answer] = vi.mocked(lookup).mock.lastCall as unknown as [string, object, (...found: unknown[]) => void]
  answer(null, [{ address: '127.0.0.1', family: 4 }])
  answers('127.0.0.1')
  const socket = await vi.waitUntil(() => connectInside(target))
  socket?.destroy()
  timeout.mockRestore()
  await closeServer(server)
})
