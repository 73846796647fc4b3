import { appendFileSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryKeychain } from '#desktop'
import { type ExtensionCall, openTestExtensions, savedState } from '../testing.ts'
import { Declined } from './questions.ts'

test('an extension comes switched off, and may do what the user grants until he takes it back', async () => {
  const app = await openTestExtensions()
  await app.control('develop')
  expect(await app.view()).toMatchObject({ enabled: false, grants: [], agentRoots: [] })
  await expect(app.control('enable', { grants: ['workspace.read'] })).rejects.toThrow('Недопустимые разрешения')
  await app.control('enable', { grants: ['storage', 'storage'] })
  expect(await app.view()).toMatchObject({ enabled: true, active: true, grants: ['storage'] })
  expect(app.desktop.dialogs.boxes.map(({ message, detail }) => [message, detail?.split('\n')[0]])).toEqual([
    ['Установить Счёт?', 'Acme · 1.0.0'],
    ['Включить Счёт?', 'Разрешения: storage'],
  ])

  await app.call('storage.set', 'a', 1)
  await expect(app.call('credentials.list')).rejects.toThrow('Не предоставлено разрешение: credentials')
  const { call } = app.running()[0]!
  await app.control('restart')
  await expect(call('storage.get', 'a')).rejects.toThrow('Доступ расширения отозван')
  expect(await app.call('storage.get', 'a')).toBe(1)
  await app.control('disable')
  expect([app.running(), (await app.view())!]).toMatchObject([[], { enabled: false, active: false }])
})

test('what the user declines changes nothing', async () => {
  const app = await openTestExtensions()
  const declines = () => {
    app.desktop.dialogs.answer.button = undefined
  }
  declines()
  expect(await app.control('develop')).toBeUndefined()
  expect(await app.view()).toBeUndefined()

  app.desktop.dialogs.answer.button = () => 1
  await app.start()
  app.stopDependents.mockRejectedValue(new Error('Выключение отменено'))
  await expect(app.control('disable')).rejects.toThrow('Выключение отменено')
  declines()
  await app.control('uninstall')
  expect(await app.view()).toMatchObject({ enabled: true, active: true })
})

test('a package whose files were changed does not start', async () => {
  const app = await openTestExtensions()
  await app.start()
  const packages = join(app.place, 'extensions', 'packages', app.id)
  appendFileSync(join(packages, readdirSync(packages)[0]!, 'main.js'), ' ')
  await expect(app.control('restart')).rejects.toThrow('Нарушена целостность пакета')
  await app.control('disable')
  const grants: string[] = []
  await expect(app.control('enable', { grants })).rejects.toThrow('Файлы пакета изменились после установки')
})

test('a new version that does not start gives way to the one before it', async () => {
  const code = { activate: vi.fn() }
  const app = await openTestExtensions({}, code)
  await app.start()
  app.write({ version: '2.0.0' })
  await app.control('reload')
  expect(await app.view()).toMatchObject({ enabled: false, previousVersion: '1.0.0', workspaceRoots: [app.project] })
  code.activate.mockRejectedValueOnce(new Error('сломано'))
  await expect(app.control('enable', { grants: [] })).rejects.toThrow('Ошибка активации')
  const view = await app.view()
  expect(view).toMatchObject({ manifest: { version: '1.0.0' }, enabled: false, previousVersion: '2.0.0' })
  expect(view).toMatchObject({ error: expect.stringContaining('Новая версия не запустилась') })
})

test('a version that has run before stays, whatever keeps it from starting', async () => {
  const code = { activate: vi.fn() }
  const app = await openTestExtensions({}, code)
  await app.start()
  app.write({ version: '2.0.0' })
  await app.control('reload')
  await app.control('enable', { grants: [] })
  await app.control('disable')
  code.activate.mockRejectedValueOnce(new Error('нет сети'))
  await expect(app.control('enable', { grants: [] })).rejects.toThrow('Ошибка активации')
  const error = 'Ошибка активации'
  expect(await app.view()).toMatchObject({ manifest: { version: '2.0.0' }, previousVersion: '1.0.0', error })
})

test('an extension without work ends soon, one with the right to the background does not', async () => {
  const app = await openTestExtensions()
  await app.start(['storage'])
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  await app.control('restart')
  await vi.advanceTimersByTimeAsync(15_000)
  expect(app.running()).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(5000)
  expect(app.running()).toHaveLength(0)
  vi.useRealTimers()
  expect(await app.view()).toMatchObject({ enabled: true, active: false })
})

test('a runtime that dies takes only itself, and is started again when needed', async () => {
  const app = await openTestExtensions({}, { invoke: () => 3 })
  await app.start()
  app.running()[0]!.fail()
  expect(await app.view()).toMatchObject({ enabled: true, active: false, error: 'Процесс расширения завершился' })
  expect(await app.control('command', { command: 'count' })).toBe(3)
  await expect(app.control('command', { command: 'other' })).rejects.toThrow('Команда не объявлена')
})

test('an extension is switched off while its own command goes on', async () => {
  const app = await openTestExtensions({}, { invoke: () => new Promise(() => {}) })
  await app.start()
  void app.control('command', { command: 'count' })
  await app.control('disable')
  expect(await app.view()).toMatchObject({ enabled: false, active: false })
})

test('programs of agents are planned anew after all that may change what they get, and for nothing else', async () => {
  const app = await openTestExtensions({}, { invoke: () => 3 })
  await app.start()
  const isTold = async (action: string, input = {}) => {
    app.offersChanged.mockClear()
    await app.control(action, input).catch(() => {})
    return app.offersChanged.mock.calls.length > 0
  }
  expect([await isTold('list', { providers: true }), await isTold('command', { command: 'count' })]).toEqual([
    false,
    false,
  ])
  expect(await isTold('credential', { key: 'k', origin: 'https://acme.test', secret: 'new' })).toBe(true)
  const { answer } = app.desktop.dialogs
  app.desktop.dialogs.answer = { button: () => 0, path: () => undefined }
  for (const action of ['develop', 'enable', 'grantRoot', 'uninstall']) {
    expect(await isTold(action, { grants: [], agents: true })).toBe(false)
  }
  app.desktop.dialogs.answer = answer
  app.stopDependents.mockRejectedValueOnce(new Declined('Выключение отменено'))
  expect(await isTold('restart')).toBe(false)
  app.stopDependents.mockRejectedValueOnce(new Error('half-way'))
  for (const action of ['restart', 'revokeRoots', 'disable', 'uninstall']) expect(await isTold(action)).toBe(true)
})

test('what is chosen for a folder lasts over a restart, and goes only by the user', async () => {
  const register = async (call: ExtensionCall) => {
    await call('networkProviders.register', { id: 'vpn', title: 'VPN', config: 'http://127.0.0.1:9' })
  }
  const app = await openTestExtensions({}, { activate: register })
  await app.start()
  const selection = { engine: 'claude', network: 'acme.calc/vpn' }
  await app.control('selection', { root: app.project, selection })

  const next = await app.reopen()
  onTestFinished(next.dispose)
  const control = (action: string, input: object = {}) => next.control(action, { id: app.id, ...input })
  const list = (input: object = {}) => next.control('list', { ...input })
  expect(await list()).toMatchObject({ networks: [], selections: [selection] })
  await control('selection', { root: app.project, selection })
  expect(await list({ providers: true })).toMatchObject({ networks: [{ key: selection.network }] })

  app.write({ version: '2.0.0' })
  await control('reload')
  const change = (chosen: object) =>
    control('selection', { root: app.project, selection: { engine: 'claude', ...chosen } })
  await expect(change(selection)).rejects.toThrow('Сначала разрешите эту папку для агентов')
  await change({})
  expect(await list()).toMatchObject({ selections: [{ root: app.project, network: undefined }] })
})

test('a choice can be taken back when its extension no longer fits the application', async () => {
  const app = await openTestExtensions()
  await app.start()
  const file = join(app.place, 'extensions', 'registry.json')
  const registry = JSON.parse(readFileSync(file, 'utf8'))
  registry.records[app.id].manifest.manifestVersion = 0
  registry.selections = [{ root: app.project, engine: 'claude', network: 'acme.calc/vpn', model: '' }]
  writeFileSync(file, JSON.stringify(registry))

  const next = await app.reopen()
  onTestFinished(next.dispose)
  const choose = (network?: string) =>
    next.control('selection', { root: app.project, selection: { engine: 'claude', network } })
  expect(await next.control('list')).toMatchObject({ extensions: [], selections: registry.selections })
  await expect(choose('acme.calc/vpn')).rejects.toThrow()
  await choose()
  expect(await next.control('list')).toMatchObject({ selections: [{ root: app.project, network: undefined }] })
})

test('a list has the providers of all extensions that are on, whether one of them fails or not', async () => {
  const activate = vi.fn(async (call: ExtensionCall) => {
    await call('networkProviders.register', { id: 'vpn', title: 'VPN', config: 'http://127.0.0.1:9' })
  })
  const app = await openTestExtensions({}, { activate })
  await app.start()
  const next = await app.reopen()
  onTestFinished(next.dispose)
  const list = () => next.control('list', { providers: true })
  expect(await list()).toMatchObject({ networks: [{ key: 'acme.calc/vpn' }], extensions: [{ active: true }] })

  activate.mockRejectedValue(new Error('сломано'))
  const broken = await app.reopen()
  onTestFinished(broken.dispose)
  const failing = { networks: [], extensions: [{ enabled: true, error: 'Ошибка активации' }] }
  const tries = activate.mock.calls.length
  for (let look = 0; look < 2; look++) {
    expect(await broken.control('list', { providers: true })).toMatchObject(failing)
  }
  expect(activate).toHaveBeenCalledTimes(tries + 1)
  activate.mockReset()
  await broken.control('command', { id: app.id, command: 'count' })
  expect(await broken.control('list')).toMatchObject({ extensions: [{ active: true, error: undefined }] })
})

test('a list never waits for a question, and a damaged file of keys spoils only its own extension', async () => {
  const app = await openTestExtensions()
  await app.start()
  await expect(app.control('credential', { key: 'k', origin: 'https://other.test', secret: 's' })).rejects.toThrow(
    'Неверное подключение',
  )
  await app.control('credential', { key: 'k', origin: 'https://acme.test', secret: 'tok-1' })
  expect(await app.view()).toMatchObject({ connections: [{ id: 'k', origin: 'https://acme.test', temporary: false }] })
  const file = join(app.place, 'extensions', 'data', app.id, 'credentials.json')
  expect(readFileSync(file, 'utf8')).not.toContain('tok-1')
  writeFileSync(file, '{')

  let answer = (_: number) => {}
  app.desktop.dialogs.message = () => new Promise((resolve) => (answer = resolve))
  const waiting = app.control('uninstall')
  expect(await app.view()).toMatchObject({ connections: [], error: expect.stringContaining('Подключения не читаются') })
  answer(0)
  await waiting
})

test('without a keychain a key lives as long as the application', async () => {
  const keychain = { ...createMemoryKeychain(), available: () => false }
  const app = await openTestExtensions({}, {}, { keychain })
  await app.start()
  await app.control('credential', { key: 'k', origin: 'https://acme.test', secret: 'tok-1', header: 'x-api-key' })
  expect(await app.call('credentials.list')).toEqual([{ id: 'k', origin: 'https://acme.test', temporary: true }])
  const again = await app.reopen()
  expect(await again.control('list')).toMatchObject({ extensions: [{ connections: [] }] })
})

test('an extension hears of the workspaces that it may know, whichever way their folders are written', async () => {
  const permissions = ['workspace.events', 'workspace.metadata'] as const
  const app = await openTestExtensions({ permissions: [...permissions], tools: [] })
  await app.start()
  const [link, other] = [join(app.place, 'link'), join(app.place, 'other')]
  symlinkSync(app.project, link)
  mkdirSync(other)
  const known = { id: 'w', name: 'w', root: app.project }
  const both = [
    { id: 'w', root: link },
    { id: 'x', root: other },
  ]
  await app.manager.updateWorkspaces(savedState(both))
  expect(await app.call('workspace.list')).toEqual([known])
  expect(await app.call('workspace.current')).toEqual(known)
  await app.manager.updateWorkspaces(savedState(both, 'x'))
  await app.manager.updateWorkspaces(savedState([]))
  expect(app.events()).toEqual([
    { type: 'opened', workspace: known },
    { type: 'selected', workspace: known },
    { type: 'selected', workspace: null },
    { type: 'closed', workspace: known },
    { type: 'selected', workspace: null },
  ])
})
