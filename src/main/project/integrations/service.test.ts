import { randomUUID } from 'node:crypto'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryKeychain } from '#desktop'
import { testRepo } from '#main/base/git/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createProviderClient } from './provider-client.ts'
import { createIntegrationsService } from './service.ts'
import { createIntegrations } from './subsystem.ts'
import { type Asked, startTracker } from './testing.ts'

const SHA = 'a'.repeat(40)
const CONNECTION = {
  id: randomUUID(),
  provider: 'github',
  label: ' Наш GitHub ',
  baseUrl: 'https://api.example/v3/',
  resource: 'anna/app',
}
const TOKEN = { secret: 'ghp_secret', confirmed: true }

let directory: string
let tracker: Awaited<ReturnType<typeof startTracker>>
let service: ReturnType<typeof createIntegrationsService>
/** What the provider does with a request to open a pull request. */
let posted: (asked: Asked) => object
let pulls: object[]

const request = (more: object = {}) => ({
  id: randomUUID(),
  connectionId: CONNECTION.id,
  title: 'Правка',
  body: 'Зачем',
  head: 'feature',
  base: 'main',
  expectedHead: SHA,
  draft: true,
  confirmed: true,
  ...more,
})
const posts = () => tracker.asked.filter(({ method }) => method === 'POST')

const start = () =>
  createIntegrationsService({
    directory,
    keychain: createMemoryKeychain(),
    client: (connection, secret) => createProviderClient(connection, secret, tracker.transport),
  })

beforeEach(async () => {
  directory = mkdtempSync(join(tmpdir(), 'integrations-'))
  pulls = []
  posted = ({ body }) => {
    pulls.push({ ...body, number: 5, html_url: 'https://site.example/5' })
    return { body: pulls.at(-1) }
  }
  tracker = await startTracker((asked) => {
    if (asked.method === 'POST') return posted(asked)
    if (asked.path.includes('/git/ref/')) return { body: { object: { sha: SHA } } }
    return { body: asked.path.includes('/pulls?') ? pulls : {} }
  })
  service = start()
  await service.connect({ ...CONNECTION, ...TOKEN })
})
afterEach(async () => {
  await tracker.close()
  removeFolder(directory)
})

test('the token is sealed, and bound to the address that the user chose', async () => {
  const file = join(directory, 'connections.json')
  const saved = readFileSync(file, 'utf8')
  expect(saved).not.toContain(TOKEN.secret)
  expect(await service.list()).toEqual([{ ...CONNECTION, label: 'Наш GitHub', baseUrl: 'https://api.example/v3' }])
  writeFileSync(file, saved.replace('api.example', 'evil.example'))
  await expect(service.items(CONNECTION.id, 'issues', undefined, '')).rejects.toThrow('изменён вне настроек')
  await expect(service.connect({ ...CONNECTION, ...TOKEN, resource: 'anna/other' })).rejects.toThrow(
    'Создайте новое подключение',
  )
  writeFileSync(file, '{}')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await service.list()).toEqual([])
  expect(readdirSync(directory)).toContainEqual(expect.stringMatching(/^connections\.json\.broken-/))
})

test.each([
  [{ baseUrl: 'http://api.example' }, 'Нужен HTTPS'],
  [{ baseUrl: 'https://api.example/?a=1' }, 'Нужен HTTPS'],
  [{ baseUrl: 'https://u@api.example/' }, 'Нужен HTTPS'],
  [{ baseUrl: 'https://api.example/a%2Fb' }, 'Нужен HTTPS'],
  [{ resource: 'anna/../app' }, 'Проверьте идентификатор'],
  [{ resource: 'anna/app/more' }, 'Укажите owner/repo'],
  [{ provider: 'linear', resource: 'ENG' }, 'Linear API: только api.linear.app'],
  [{ provider: 'jira', resource: 'APP' }, 'укажите email'],
  [{ confirmed: false }, 'подтвердите передачу ключа'],
  [{ secret: 'two\nlines' }, 'подтвердите передачу ключа'],
])('a connection with %j is refused', async (change, error) => {
  await expect(service.connect({ ...CONNECTION, ...TOKEN, id: randomUUID(), ...change })).rejects.toThrow(error)
})

test('a request whose answer was lost is never sent again, and reading settles it', async () => {
  const open = posted
  posted = (asked) => {
    open(asked)
    return { drops: true }
  }
  const wish = request()
  const receipt = await service.createPull(wish)
  expect(receipt).toMatchObject({ state: 'unknown', message: expect.stringContaining('Автоповтора нет') })
  // The receipt stays after a restart too.
  expect(await start().createPull(wish)).toEqual(receipt)
  await expect(service.createPull({ ...wish, title: 'Другое' })).rejects.toThrow('ID операции уже занят')
  await expect(service.createPull(request())).rejects.toThrow('Сначала сверьте')
  expect(posts()).toHaveLength(1)
  expect(await service.reconcile(wish.id)).toMatchObject({ state: 'done', item: { id: '5' } })
  expect(posts()).toHaveLength(1)
})

test('a request that never arrived frees its branches', async () => {
  posted = () => ({ drops: true })
  const { id } = await service.createPull(request())
  pulls = [{ number: 4, body: 'чужой' }]
  expect(await service.reconcile(id)).toMatchObject({ state: 'unknown' })
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 11 * 60_000)
  expect(await service.reconcile(id)).toMatchObject({ state: 'rejected' })
  vi.mocked(Date.now).mockRestore()
  const other = await service.createPull(request())
  pulls = []
  expect(await service.reconcile(other.id)).toMatchObject({ state: 'rejected' })
  posted = () => ({ body: { number: 6, html_url: 'https://site.example/6' } })
  expect(await service.createPull(request())).toMatchObject({ state: 'done', item: { id: '6' } })
})

test.each([
  { status: 404, state: 'rejected', message: 'Провайдер отклонил запрос (HTTP 404).' },
  { status: 422, state: 'rejected', message: expect.stringMatching(/PR\/MR этих веток уже открыт.*снимите «Draft»/) },
  { status: 409, state: 'rejected', message: 'MR для этих веток уже существует (HTTP 409).' },
  { status: 502, state: 'unknown', message: 'Исход неизвестен. Автоповтора нет; выполните сверку.' },
])('the answer $status', async ({ status, state, message }) => {
  posted = () => ({ status })
  expect(await service.createPull(request())).toMatchObject({ state, message })
})

test('another commit at the provider, and unsafe branches, open nothing', async () => {
  expect(await service.createPull(request({ expectedHead: SHA.toUpperCase() }))).toMatchObject({
    state: 'rejected',
    message: expect.stringContaining('отличается от подтверждённого коммита'),
  })
  for (const head of ['-f', 'a..b', 'a b', 'a@{1}'])
    await expect(service.createPull(request({ head }))).rejects.toThrow('Проверьте и подтвердите')
  expect(posts()).toHaveLength(0)
})

test('a damaged receipt hides no other and is never deleted', async () => {
  const { id } = await service.createPull(request())
  const damaged = `${randomUUID()}.json`
  writeFileSync(join(directory, 'operations', damaged), '{"id"')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await service.operations()).toMatchObject([{ id, state: 'done' }])
  expect(readdirSync(join(directory, 'operations'))).toContainEqual(expect.stringContaining(`${damaged}.broken-`))
})

test('a branch keeps its name beside a tag of the same name', async () => {
  const repo = testRepo({ 'a.txt': '' })
  repo.git('tag', 'main')
  const { requests } = createIntegrations({ keychain: createMemoryKeychain() })
  expect(await requests['integrations:branch'](repo.root)).toEqual({ branch: 'main', sha: repo.head() })
})
