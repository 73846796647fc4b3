import { once } from 'node:events'
import { mkdtempSync, readFileSync, statSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type ExecutorEndpoint, Frames } from '#shared/team/executor'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { ExecutionCoordinator } from './coordinator.ts'
import { ExecutionServer } from './server.ts'
import { ExecutionStore } from './store.ts'

// Whoever says nothing for three seconds is refused, and a busy machine may stand still for as long.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

async function listen(extra = async (method: string): Promise<unknown> => method) {
  const directory = mkdtempSync(join(tmpdir(), 'server-'))
  const server = new ExecutionServer(new ExecutionCoordinator(new ExecutionStore(directory), {}), extra)
  const endpoint = await server.listen()
  onTestFinished(async () => {
    await server.close()
    removeFolder(directory)
  })
  return { server, endpoint, file: join(directory, 'endpoint.json') }
}

const frame = (method: string, params?: unknown) => `${JSON.stringify({ id: crypto.randomUUID(), method, params })}\n`
const hello = ({ token }: ExecutorEndpoint, more = {}) => frame('hello', { version: 1, token, ...more })

/** Sends the pieces, each after an answer to the one before, and gathers the answers until there are `count`, or the end. */
async function talk({ host, port }: ExecutorEndpoint, pieces: (string | Buffer)[], count = Number.POSITIVE_INFINITY) {
  const socket = connect(port, host)
  onTestFinished(() => void socket.destroy())
  const frames = new Frames()
  const answers: unknown[] = []
  const ended = once(socket, 'close').then(() => 'closed')
  const enough = new Promise((resolve) => {
    socket.on('error', () => {})
    socket.on('data', (chunk) => {
      answers.push(...frames.push(chunk))
      const next = pieces.shift()
      if (next) socket.write(next)
      if (answers.length >= count) resolve('open')
    })
  })
  socket.write(pieces.shift()!)
  return { state: await Promise.race([ended, enough]), answers }
}

test('the endpoint is for its owner, and its token opens the door', async () => {
  const { endpoint, file, server } = await listen()
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(endpoint)
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(endpoint.token).toMatch(/^[0-9a-f]{64}$/)
  const { answers } = await talk(endpoint, [hello(endpoint)], 1)
  expect(answers).toMatchObject([{ result: { version: 1, instance: endpoint.instance } }])
  expect(server.lastAttemptAt).toBeGreaterThan(0)
})

test.each<[string, (endpoint: ExecutorEndpoint) => string]>([
  ['a wrong token', (endpoint) => hello(endpoint, { token: 'f'.repeat(64) })],
  ['a token of other letters', (endpoint) => hello(endpoint, { token: 'я'.repeat(64) })],
  ['another version', (endpoint) => hello(endpoint, { version: 2 })],
  ['another request before the hello', () => frame('operations.list')],
  ['no JSON', () => 'GET / HTTP/1.1\r\n'],
])('%s closes the connection without a byte', async (_name, first) => {
  const { endpoint } = await listen()
  expect(await talk(endpoint, [first(endpoint)])).toEqual({ state: 'closed', answers: [] })
})

test('a hello that came while the executor stood still is heard', async () => {
  const { endpoint } = await listen()
  const socket = connect(endpoint.port, endpoint.host)
  onTestFinished(() => void socket.destroy())
  await once(socket, 'connect')
  // It has begun to wait, and what runs next are timers.
  await new Promise(setImmediate)
  await new Promise(setImmediate)
  const outcome = Promise.race([once(socket, 'data'), once(socket, 'close').then(() => 'closed')])
  socket.write(hello(endpoint))
  vi.advanceTimersByTime(3000)
  expect(await outcome).toEqual([expect.any(Buffer)])
})

test.each([
  ['eight requests at once are answered', '', 8, 'open'],
  ['a ninth closes the connection', '', 9, 'closed'],
  ['and so does a blank line', '\n', 1, 'closed'],
])('%s', async (_name, ending, requests, state) => {
  const { endpoint } = await listen()
  const burst = Array.from({ length: requests }, () => frame('any')).join('') + ending
  expect(await talk(endpoint, [hello(endpoint), burst], 1 + requests)).toMatchObject({ state })
})

test('an answer that is too long closes the connection; an error is an answer', async () => {
  const { endpoint } = await listen(async (method) => {
    if (method === 'long') return 'я'.repeat(2_100_000)
    throw new Error('нет'.repeat(1000))
  })
  const { answers } = await talk(endpoint, [hello(endpoint), frame('wrong')], 2)
  expect(answers[1]).toMatchObject({ error: expect.stringMatching(/^(нет)+н?е?$/) })
  expect((answers[1] as { error: string }).error).toHaveLength(2000)
  expect(await talk(endpoint, [hello(endpoint), frame('long')])).toMatchObject({ state: 'closed' })
})
