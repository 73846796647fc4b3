import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { networkInterfaces } from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { TaskRecord } from '#shared/team/tasks'
import { freePort } from '../../../../../tests/free-port.ts'
import { taskInput, taskProject, taskService } from '../testing.ts'
import { inspectWorkspace } from '../workspace/profile.ts'
import { probeHealth, probePort } from './probes.ts'

async function listen(answer: (url: string) => [status: number, body: string] = () => [200, ''], host = '127.0.0.1') {
  const server = createServer(({ url = '' }, response) => {
    const [status, body] = answer(url)
    response.writeHead(status).end(body)
  })
  await once(server.listen(0, host), 'listening')
  onTestFinished(() => void server.close())
  return (server.address() as AddressInfo).port
}

const SERVER = `require('node:http').createServer((_, r) => r.end('готово')).listen(process.env.YELTO_PORT_WEB_APP, '127.0.0.1')`

test('previews of two tasks run side by side, each on its own port, and end when they are stopped', async () => {
  // The clock stands still: a busy machine may need longer than half a minute to start them.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const port = await freePort()
  const config = {
    version: 1,
    run: `node -e "${SERVER}"`,
    ports: [{ name: 'web-app', port, health: { path: '/', contains: 'готово' } }],
  }
  const project = taskProject({ '.yelto/workspace.json': JSON.stringify(config) })
  const { service, until } = taskService(project, () => undefined)
  const { digest } = await inspectWorkspace(project.root)
  const preview = async () => {
    const input = taskInput(project.root, { workspaceConsent: { digest, privateData: false } })
    await service.create(input)
    await service.runWorkspace(input.id)
    return until(input.id, ({ allocatedPorts: [first] = [] }) => first?.reachable !== undefined)
  }
  const portOf = ({ allocatedPorts: [first] = [] }: TaskRecord) => first?.port ?? 0
  const [first, second] = [await preview(), await preview()]
  for (const { status, events } of [first, second]) {
    const ready = 'Готовность preview подтверждена: web-app (http). Это не полная проверка приложения.'
    expect([status, events.at(-1)?.message]).toEqual(['queued', ready])
  }
  expect(portOf(first)).toBe(port)
  expect(portOf(second)).not.toBe(port)
  await expect(service.runWorkspace(first.id)).rejects.toThrow('Нет доступной команды run или она уже выполняется')
  await expect(service.archive(first.id)).rejects.toThrow('Остановите выполнение и предпросмотр')

  await service.stopPreview(first.id)
  const { preview: stopped } = await until(first.id, (task) => task.preview?.state === 'stopped')
  expect(stopped?.result).toMatchObject({ ok: false, output: '\nОстановлено' })
  await expect(fetch(`http://127.0.0.1:${port}`)).rejects.toThrow()
  expect(await (await fetch(`http://127.0.0.1:${portOf(second)}`)).text()).toBe('готово')
  await service.stop(second.id)
  await until(second.id, (task) => task.preview?.state === 'stopped')
})

test('a preview that builds for longer than the first look can be opened once it answers', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const ports = [
    { name: 'web', port: await freePort() },
    { name: 'api', port: await freePort() },
  ]
  const project = taskProject({ '.yelto/workspace.json': JSON.stringify({ version: 1, run: 'make', ports }) })
  const { service, until } = taskService(project, () => undefined, {
    runCheck: (_folder, command, _limit, signal) =>
      new Promise((resolve) => {
        signal.addEventListener('abort', () => resolve({ command, ok: false, output: '', durationMs: 0 }))
      }),
  })
  const { digest } = await inspectWorkspace(project.root)
  const input = taskInput(project.root, { workspaceConsent: { digest, privateData: false } })
  await service.create(input)
  await service.runWorkspace(input.id)
  vi.setSystemTime(Date.now() + 31_000)
  const reachable = ({ allocatedPorts = [] }: TaskRecord) => allocatedPorts.map((port) => port.reachable)
  const { allocatedPorts = [] } = await until(input.id, (task) => reachable(task)[0] === false)
  for (const [place, expected] of [
    [0, [true, false]],
    [1, [true, true]],
  ] as const) {
    const server = createServer().listen(allocatedPorts[place]?.port, '127.0.0.1')
    onTestFinished(() => void server.close())
    const task = await until(input.id, (task) => reachable(task)[place] === true)
    expect(reachable(task)).toEqual(expected)
  }
  await service.stopPreview(input.id)
})

test.each([
  ['/', true],
  ['/готов?имя=web%201', true],
  ['/empty', false],
  ['/long', false],
])('%s is healthy: %s', async (path, healthy) => {
  const answers: Record<string, [number, string]> = {
    '/': [200, 'всё готово'],
    [`${encodeURI('/готов?имя')}=web%201`]: [200, 'всё готово'],
    '/empty': [204, ''],
    '/long': [200, `готово${'x'.repeat(70_000)}`],
  }
  const port = await listen((url) => answers[url] ?? [404, ''])
  const signal = new AbortController().signal
  // One probe gives up after a second, which a busy machine may need.
  await vi.waitFor(async () =>
    expect(await probeHealth(port, { path, status: 200, contains: 'готово' }, signal)).toBe(healthy),
  )
})

const hasIPv6 = Object.values(networkInterfaces()).some((all) => all?.some(({ address }) => address === '::1'))

test.runIf(hasIPv6)('a dev server that listens at the other end of "localhost" alone is found', async () => {
  const port = await listen(undefined, '::1')
  const { signal } = new AbortController()
  await vi.waitFor(async () => expect(await probePort(port, signal)).toBe(true))
  await vi.waitFor(async () => expect(await probeHealth(port, { path: '/', status: 200 }, signal)).toBe(true))
})
