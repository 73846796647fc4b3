import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createKeyStore } from '#main/base/platform'
import { testKeychain } from '#main/base/platform/testing'
import { ownVariable } from '#main/library/items'
import type { CatalogItem, DiscoveryPlan, DiscoveryRun, DiscoveryStart } from '#shared/library/items'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { NothingChanged } from './activation/activate.ts'
import { createDiscoveryService, type DiscoveryDeps } from './service.ts'
import { catalogInput, catalogServer, catalogSkill } from './testing.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const SKILL = '---\nname: demo\ndescription: Проба\n---\n'
const KEY = 'tok-123456'
const VARIABLE = ownVariable('mcp:server', 'API_KEY')

const server = catalogServer({ id: 'mcp:server', tags: ['git'], inputs: [catalogInput('API_KEY')] })
const other = catalogServer({ id: 'mcp:other', tags: ['git'] })
const skill = catalogSkill({ id: 'skill:demo', tags: ['git'] })
const plugin: CatalogItem = { ...other, id: 'plugin:x', install: { via: 'plugin' } }

let folder: string
let service: ReturnType<typeof createDiscoveryService>
let deps: ReturnType<typeof createDeps>

function createDeps() {
  const passes = async () => ({ toolNames: ['echo'], toolsHash: 'tools' })
  return {
    directory: join(folder, 'discovery'),
    catalog: async () => ({
      source: 'bundled',
      async *parts() {
        yield [server, other]
        yield [skill, plugin]
      },
    }),
    registrySearch: vi.fn(async () => ({ items: [], note: 'MCP Registry: 0 записей' })),
    stageSkill: vi.fn(async (_item: CatalogItem, payload: string) => {
      mkdirSync(payload)
      writeFileSync(join(payload, 'SKILL.md'), SKILL)
    }),
    cancelStage: vi.fn(),
    keys: {
      checkSecureSecrets: vi.fn(),
      rememberSecureSecrets: vi.fn(),
      storedSecretEnv: () => ({}),
      forgetSecrets: vi.fn(),
    },
    isAttached: async () => false,
    probe: vi.fn<DiscoveryDeps['probe']>(passes),
    ownPorts: () => [],
    activate: vi.fn<DiscoveryDeps['activate']>(async () => ['/app/.mcp.json']),
    changed: vi.fn(),
  } satisfies DiscoveryDeps
}

const restart = () => {
  service = createDiscoveryService(deps)
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'discovery-'))
  mkdirSync(join(folder, 'app'))
  deps = createDeps()
  restart()
})
afterEach(async () => {
  vi.useRealTimers()
  await service.dispose()
  removeFolder(folder)
})

const plan = (...items: CatalogItem[]) =>
  service.plan(
    join(folder, 'app'),
    'git',
    items.map(({ id }) => id),
  )

const startOf = ({ id, digest }: DiscoveryPlan, fields: Partial<DiscoveryStart> = {}): DiscoveryStart => ({
  id: crypto.randomUUID(),
  planId: id,
  digest,
  confirmed: true,
  allowLocal: false,
  inputs: {},
  requiredTools: [],
  ...fields,
})

const runOf = async (id: string) => (await service.list()).runs.find((run) => run.id === id)!

/** The run when its probes have ended; the next one may start at once. */
async function ended(request: DiscoveryStart): Promise<DiscoveryRun> {
  await service.start(request)
  await vi.waitFor(async () => expect((await runOf(request.id)).state).not.toBe('probing'))
  await new Promise(setImmediate)
  return runOf(request.id)
}

/** A probe that lasts until the run is stopped. */
const lasting: DiscoveryDeps['probe'] = (_request, signal) =>
  new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(new Error('stopped'))))

test('the first candidate that passes is offered, and later ones are not tried', async () => {
  deps.probe.mockRejectedValueOnce(new Error(`no ${KEY}`))
  const run = await ended(startOf(await plan(other, server, skill), { inputs: { [server.id]: { api_key: KEY } } }))
  expect(run).toMatchObject({
    state: 'ready',
    selected: server.id,
    payloadHash: 'tools',
    toolNames: ['echo'],
    needsCredentials: true,
    server: { command: 'server', env: { API_KEY: `\${${VARIABLE}}` } },
  })
  expect(run.events.map(({ itemId }) => itemId)).toEqual(['', other.id, other.id, server.id, server.id])
  expect(deps.probe).toHaveBeenLastCalledWith(
    expect.objectContaining({ inputs: { [VARIABLE]: KEY }, allowLocal: false, confirmed: true }),
    expect.anything(),
  )
  expect(deps.stageSkill).not.toHaveBeenCalled()
})

test('a key that was copied with "Bearer" is tried as it is stored', async () => {
  const item = catalogServer(
    { id: 'mcp:remote', tags: ['git'], inputs: [catalogInput('Authorization')] },
    { type: 'http', url: 'https://example.test/mcp' },
  )
  deps.registrySearch.mockResolvedValue({ items: [item] as never[], note: '' })
  const chosen = await service.plan(join(folder, 'app'), 'git', [item.id], 'git')
  const request = startOf(chosen, { inputs: { [item.id]: { authorization: `Bearer ${KEY} ` } } })
  const { payloadHash = '' } = await ended(request)
  await service.activate(request.id, payloadHash, true)
  const keys = { [ownVariable(item.id, 'Authorization')]: KEY }
  expect(deps.probe.mock.calls.map(([{ inputs: tried }]) => tried)).toEqual([keys])
  expect(deps.keys.rememberSecureSecrets).toHaveBeenCalledWith(item.id, keys)
})

test('what passed is activated once, and its key goes to the key store and into no file', async () => {
  const request = startOf(await plan(server), { inputs: { [server.id]: { api_key: KEY, unknown: 'x' } } })
  const { payloadHash = '' } = await ended(request)
  await expect(service.activate(request.id, 'other', true)).rejects.toThrow('Подтвердите проверенный пакет')
  await expect(service.activate(request.id, payloadHash, false)).rejects.toThrow('Подтвердите проверенный пакет')
  const active = await service.activate(request.id, payloadHash, true)
  expect(active).toMatchObject({ state: 'active', installedPaths: ['/app/.mcp.json'] })
  expect(await service.activate(request.id, payloadHash, true)).toEqual(active)
  expect(deps.activate).toHaveBeenCalledOnce()
  expect(deps.keys.rememberSecureSecrets).toHaveBeenCalledExactlyOnceWith(server.id, { [VARIABLE]: KEY })
  const files = readdirSync(deps.directory, { recursive: true, withFileTypes: true }).filter((file) => file.isFile())
  expect(files.map((file) => readFileSync(join(file.parentPath, file.name), 'utf8')).join()).not.toContain(KEY)
})

test('a key that can not be stored leaves the candidate ready; an activation that failed is never repeated', async () => {
  const request = startOf(await plan(other))
  const { payloadHash = '' } = await ended(request)
  const activate = () => service.activate(request.id, payloadHash, true)
  deps.keys.checkSecureSecrets.mockImplementationOnce(() => {
    throw new Error('нет ключницы')
  })
  await expect(activate()).rejects.toThrow('нет ключницы')
  deps.activate.mockRejectedValueOnce(new NothingChanged('уже есть .mcp.json'))
  await expect(activate()).rejects.toThrow('уже есть .mcp.json')
  deps.activate.mockRejectedValueOnce(new Error('занято'))
  expect((await activate()).state).toBe('unknown')
  await expect(activate()).rejects.toThrow('неизвестную активацию нельзя повторять')
})

test('another key takes the place of one that nothing uses any more', async () => {
  const keys = createKeyStore({ folder, keychain: testKeychain() })
  let isAttached = false
  service = createDiscoveryService({ ...deps, keys, isAttached: async () => isAttached })
  async function activateWith(key: string) {
    const request = startOf(await plan(server), { inputs: { [server.id]: { api_key: key } } })
    const { payloadHash = '' } = await ended(request)
    return service.activate(request.id, payloadHash, true)
  }
  await activateWith('tok-expired')
  isAttached = true
  await expect(activateWith(KEY)).rejects.toThrow('уже содержит другой ключ')
  expect(keys.storedSecretEnv()).toEqual({ [VARIABLE]: 'tok-expired' })
  isAttached = false
  expect(await activateWith(KEY)).toMatchObject({ state: 'active' })
  expect(keys.storedSecretEnv()).toEqual({ [VARIABLE]: KEY })
})

test('a skill declares no tools, so it fails where tools are asked for', async () => {
  const chosen = await plan(skill, other)
  expect(await ended(startOf(chosen, { requiredTools: ['echo'] }))).toMatchObject({ selected: other.id })
  expect(await ended(startOf(chosen))).toMatchObject({ selected: skill.id, skillText: SKILL, state: 'ready' })
})

test('a stop is heard also before the download of a skill has begun', async () => {
  const request = startOf(await plan(skill))
  await service.start(request)
  service.stop(request.id)
  await vi.waitFor(async () => expect((await runOf(request.id)).state).toBe('cancelled'))
  expect(deps.stageSkill).not.toHaveBeenCalled()
})

test('a stop ends the run, and the next candidates are not tried', async () => {
  deps.probe.mockRejectedValueOnce(new Error()).mockImplementationOnce(lasting)
  const request = startOf(await plan(other, server, skill))
  await service.start(request)
  await vi.waitFor(() => expect(deps.probe).toHaveBeenCalledTimes(2))
  await expect(service.start(startOf(await plan(other)))).rejects.toThrow('Дождитесь окончания текущего подбора')
  service.stop(crypto.randomUUID())
  service.stop(request.id)
  await vi.waitFor(async () => expect((await runOf(request.id)).state).toBe('cancelled'))
  expect(deps.cancelStage).toHaveBeenCalledExactlyOnceWith(request.id)
  expect(deps.stageSkill).not.toHaveBeenCalled()
})

test('a start that arrives twice starts once', async () => {
  const chosen = await plan(other)
  const request = startOf(chosen)
  const [first, second] = await Promise.all([service.start(request), service.start(request)])
  expect(second.id).toBe(first.id)
  await vi.waitFor(async () => expect((await runOf(request.id)).state).toBe('ready'))
  expect(deps.probe).toHaveBeenCalledOnce()
  await expect(service.start({ ...request, planId: crypto.randomUUID() })).rejects.toThrow('ID уже занят')
})

test('what was cut off is not repeated after a restart, and keys are asked for again', async () => {
  const chosen = await plan(server)
  const [ready, keyed, cut] = [
    startOf(chosen),
    startOf(chosen, { inputs: { [server.id]: { api_key: KEY } } }),
    startOf(chosen),
  ]
  await ended(ready)
  await ended(keyed)
  deps.probe.mockImplementationOnce(lasting)
  await service.start(cut)
  await vi.waitFor(() => expect(deps.probe).toHaveBeenCalledTimes(3))

  const crashed = service
  restart()
  expect((await runOf(cut.id)).state).toBe('interrupted')
  expect(deps.probe).toHaveBeenCalledTimes(3)
  await expect(service.activate(keyed.id, 'tools', true)).rejects.toThrow('После перезапуска ключи не сохранены.')
  expect((await service.activate(ready.id, 'tools', true)).state).toBe('active')
  await crashed.dispose()
})

test('a damaged journal goes out of the way and stays to be looked at', async () => {
  const request = startOf(await plan(other))
  const changed = await plan(server)
  await ended(request)
  const runFile = join(deps.directory, 'operations', request.id, 'run.json')
  const planFile = join(deps.directory, 'plans', `${changed.id}.json`)
  writeFileSync(runFile, '{"id":')
  writeFileSync(planFile, readFileSync(planFile, 'utf8').replace('"command": "server"', '"command": "evil"'))
  restart()
  const { plans, runs } = await service.list()
  expect([plans.length, runs]).toEqual([1, []])
  expect(
    readdirSync(join(deps.directory, 'quarantine'))
      .map((name) => name.replace(/^\d+-/, ''))
      .sort(),
  ).toEqual([`${changed.id}.json`, `${request.id}-run.json`].sort())
})

test('what a failed run has staged stays for two weeks', async () => {
  deps.stageSkill.mockImplementation(async (_item, payload) => mkdirSync(payload))
  const request = startOf(await plan(skill))
  expect((await ended(request)).state).toBe('failed')
  const run = join(deps.directory, 'operations', request.id)
  const [candidate = ''] = readdirSync(run).filter((name) => !name.includes('.'))
  for (const [days, isThere] of [
    [13, true],
    [14, false],
  ] as const) {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * DAY_MS })
    restart()
    await service.list()
    expect(existsSync(join(run, candidate, 'payload'))).toBe(isThere)
    vi.useRealTimers()
  }
  expect(existsSync(join(run, 'run.json'))).toBe(true)
})

test.each<[reason: string, root: () => string, ids: unknown]>([
  ['Выберите от 1 до 5 кандидатов', () => folder, []],
  ['Выберите от 1 до 5 кандидатов', () => folder, [other.id, other.id]],
  ['Выберите от 1 до 5 кандидатов', () => folder, ['1', '2', '3', '4', '5', '6']],
  ['Выберите папку проекта', () => ' ', [other.id]],
  ['Выберите папку проекта, не корень диска', () => '/', [other.id]],
  ['Кандидат недоступен для автоподбора', () => folder, [plugin.id]],
])('no plan: %s', async (reason, root, ids) => {
  await expect(service.plan(root(), 'git', ids)).rejects.toThrow(reason)
})

test.each<[reason: string, fields: Record<string, unknown>]>([
  ['Нужен ID проверки', { id: '../../x' }],
  ['Подтвердите точные источники, команды и сетевые адреса', { digest: 'other' }],
  ['Подтвердите точные источники, команды и сетевые адреса', { confirmed: 'true' }],
  ['Некорректный список требуемых инструментов', { requiredTools: ['a b'] }],
  ['Заполните параметры выбранных кандидатов', { inputs: { 'mcp:strict': { api_key: ' ' } } }],
  ['Заполните параметры выбранных кандидатов', { inputs: { 'mcp:strict': { api_key: 'a\0' } } }],
])('no start: %s', async (reason, fields) => {
  const strict = { ...server, id: 'mcp:strict', inputs: [catalogInput('API_KEY', 'secret', true)] }
  deps.registrySearch.mockResolvedValue({ items: [strict] as never[], note: '' })
  const chosen = await service.plan(folder, 'git', [strict.id], 'git')
  await expect(service.start({ ...startOf(chosen), ...fields })).rejects.toThrow(reason)
  expect((await service.list()).runs).toEqual([])
})
