import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import { endIfDead, openSocket, parseFrame } from './socket.ts'

let server: WebSocketServer

beforeEach(async () => {
  server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  await once(server, 'listening')
})
afterEach(() => {
  vi.useRealTimers()
  for (const client of server.clients) client.terminate()
  server.close()
})

async function connect() {
  const connected = once(server, 'connection')
  const socket = await openSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`)
  const [[peer]] = await Promise.all([connected as Promise<[WebSocket]>, once(socket, 'open')])
  return { socket, peer }
}

test.each([
  ['{"t":"msg","text":"[[[{{{ \\" [[["}', true],
  [`{"t":"msg","text":"${'['.repeat(100)}"}`, true],
  [`{"t":"msg","x":${'[{"a":'.repeat(500_000)}`, false],
  [`{"t":"msg","x":${'['.repeat(100)}${']'.repeat(100)}}`, false],
  ['{"t":5}', false],
  ['null', false],
  ['{', false],
])('%.40s is a frame: %s', (json, isFrame) => expect(parseFrame(json) !== undefined).toBe(isFrame))

test('an address that is none is told', async () => {
  for (const address of ['', 'сервер', 'ftp://service']) {
    await expect(openSocket(address)).rejects.toThrow('Неверный адрес сервера')
  }
})

test("the system's proxy that hangs up is told in the user's words", async () => {
  const proxy = createServer((socket) => socket.once('data', () => socket.destroy())).listen(0, '127.0.0.1')
  await once(proxy, 'listening')
  vi.stubEnv('HTTPS_PROXY', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`)
  vi.stubEnv('NO_PROXY', '')
  vi.stubEnv('no_proxy', '')
  await expect(openSocket('wss://community.test/ws')).rejects.toThrow('Нет связи с сервером: соединение оборвано')
  vi.unstubAllEnvs()
  proxy.close()
})

test('a flood waits at the service, and all of it arrives', async () => {
  const { socket, peer } = await connect()
  // The second in which it may hear so much lasts until the test ends it, however slow the machine is.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let heard = 0
  socket.on('message', () => heard++)
  for (let i = 0; i < 5000; i++) peer.send('x'.repeat(1000))
  while (!socket.isPaused) await nextTurn()
  expect(heard).toBeLessThan(3000)
  await vi.waitFor(() => {
    vi.advanceTimersByTime(1000)
    expect(heard).toBe(5000)
  })
})

test.each([
  ['whose other side is gone is ended', true],
  ['that answers stays', false],
])('a connection %s', async (_, isGone) => {
  const { socket, peer } = await connect()
  if (isGone) peer.pause()
  const answered = isGone ? undefined : once(socket, 'pong')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  endIfDead(socket)
  await answered
  vi.advanceTimersByTime(15_000)
  expect(socket.readyState).toBe(isGone ? socket.CLOSING : socket.OPEN)
})
