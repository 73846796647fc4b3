import { mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openTestExtensions, savedState } from '../testing.ts'

vi.mock('../network/index.ts', async (original) => ({
  ...(await original<object>()),
  authorizeExtension: async () => ({ origin: 'https://acme.test', secret: 'new' }),
}))

const files = { permissions: ['workspace.read', 'workspace.write'] as const, tools: [] }

test('storage keeps values and operations over restarts, and refuses what would break it', async () => {
  const app = await openTestExtensions()
  await app.start()
  const { call } = app
  await call('storage.set', 'a', { deep: [1] })
  await expect(call('storage.set', 'b', 'x'.repeat(2_097_152))).rejects.toThrow('Хранилище больше 2 МБ')
  await expect(call('storage.set', '__proto__', 1)).rejects.toThrow('Недопустимый ключ')
  await expect(call('storage.get', 'k'.repeat(81))).rejects.toThrow('Ожидается строка')
  await expect(call('operations.set', { id: 'o', title: 'O', status: 'lost' })).rejects.toThrow('Неверная операция')
  for (let i = 0; i <= 100; i++) await call('operations.set', { id: `o${i}`, title: 'O', status: 'running', more: i })
  await call('operations.set', { id: 'o50', title: 'O', status: 'succeeded' })
  await app.control('restart')
  expect([await call('storage.get', 'a'), await call('storage.get', 'b')]).toEqual([{ deep: [1] }, null])
  const operations = (await call('operations.list')) as { id: string }[]
  expect([operations.length, operations[0]!.id, operations.at(-1)!.id]).toEqual([100, 'o1', 'o50'])
})

test('an older version finds its own storage again', async () => {
  const app = await openTestExtensions()
  await app.start()
  await app.call('storage.set', 'a', 'old')
  app.write({ version: '2.0.0' })
  await app.control('reload')
  await app.control('enable', { grants: ['storage'] })
  await app.call('storage.set', 'a', 'new')
  await app.control('rollback')
  await app.control('enable', { grants: ['storage'] })
  expect(await app.call('storage.get', 'a')).toBe('old')
})

test('files are reached only inside the folders that the user has opened, and written only with his consent', async () => {
  const app = await openTestExtensions({ ...files, permissions: [...files.permissions] })
  await app.start()
  const { call, project, place } = app
  writeFileSync(join(place, 'secret.txt'), 's')
  symlinkSync(place, join(project, 'link'))
  mkdirSync(join(project, 'src'))
  await call('workspace.write', project, 'src/a.txt', 'раз')
  expect(await call('workspace.read', project, 'src/a.txt')).toBe('раз')
  await expect(call('workspace.read', place, 'secret.txt')).rejects.toThrow('Папка не разрешена')
  await expect(call('workspace.read', project, '../secret.txt')).rejects.toThrow('Недопустимый путь пакета')
  await expect(call('workspace.read', project, 'link/secret.txt')).rejects.toThrow('Ссылки запрещены')
  writeFileSync(join(project, 'big'), Buffer.alloc(2_097_153))
  await expect(call('workspace.read', project, 'big')).rejects.toThrow('Файл больше 2 МБ')
  // Others may read it as they may any file of the project.
  expect(statSync(join(project, 'src/a.txt')).mode).toBe(statSync(join(project, 'big')).mode)

  app.desktop.dialogs.answer.button = () => 0
  await expect(call('workspace.write', project, 'src/a.txt', 'два')).rejects.toThrow('Отменено')
  expect(readFileSync(join(project, 'src/a.txt'), 'utf8')).toBe('раз')
})

test.each([
  ['restart', 'Доступ расширения отозван'],
  ['revokeRoots', 'Папка не разрешена'],
])('what a question would allow is lost after a %s', async (action, refusal) => {
  const app = await openTestExtensions({ ...files, permissions: [...files.permissions] })
  await app.start()
  let allow: (() => void) | undefined
  app.desktop.dialogs.message = () => {
    return new Promise((resolve) => {
      allow = () => resolve(1)
    })
  }
  const writing = app.call('workspace.write', app.project, 'a.txt', 'раз')
  await vi.waitFor(() => expect(allow).toBeDefined())
  await app.control(action)
  allow!()
  await expect(writing).rejects.toThrow(refusal)
})

test('a request that changes something is asked about, one at a time, and only where the manifest allows it', async () => {
  const app = await openTestExtensions({ network: [{ origin: 'https://acme.test', methods: ['POST'] }] })
  await app.start()
  const boxes = app.desktop.dialogs.boxes.length
  const post = (url: string, body?: string) => app.call('http.request', { url, method: 'post', body })
  await expect(post('https://other.test')).rejects.toThrow('Адрес или метод не разрешён манифестом')
  await expect(app.call('http.request', { url: 'https://acme.test' })).rejects.toThrow('не разрешён манифестом')
  expect(app.desktop.dialogs.boxes).toHaveLength(boxes)

  app.desktop.dialogs.answer.button = () => 0
  const first = post('https://acme.test/buy?secret=1', `${'x'.repeat(4000)}yy`)
  await expect(post('https://acme.test')).rejects.toThrow('Дождитесь завершения предыдущего действия')
  await expect(first).rejects.toThrow('Отменено')
  const { detail = '' } = app.desktop.dialogs.boxes.at(-1)!
  expect(detail).toMatch(/^POST https:\/\/acme\.test\/buy\n… не показано знаков: 9\nx{4000}\n… не показано знаков: 2\n/)
})

test('only every half minute a notice comes up', async () => {
  const app = await openTestExtensions({ permissions: ['ui.notify'], tools: [] })
  await app.start()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  for (const pause of [0, 29_999, 1]) {
    vi.setSystemTime(Date.now() + pause)
    await app.call('ui.notify', 'Готово')
  }
  vi.useRealTimers()
  const view = (await app.view()) as unknown as { logs: { message: string; toast?: true }[] }
  expect(view.logs.filter(({ message }) => message === 'Готово').map(({ toast }) => toast)).toEqual([
    true,
    undefined,
    true,
  ])
})

test('agents hear of a key that the user gives or takes away on a page of the extension', async () => {
  const app = await openTestExtensions()
  await app.start()
  app.offersChanged.mockClear()
  await app.call('auth.connect', { id: 'k', authorizationUrl: 'https://acme.test/' })
  expect(app.offersChanged).toHaveBeenCalledTimes(1)
  await app.call('credentials.remove', 'k')
  expect(app.offersChanged).toHaveBeenCalledTimes(2)
  expect(await app.call('credentials.list')).toEqual([])
})

test('a site opens only when the manifest names it and the user agrees', async () => {
  const app = await openTestExtensions()
  await app.start()
  await expect(app.call('ui.openExternal', 'http://acme.test')).rejects.toThrow('Только HTTPS')
  await expect(app.call('ui.openExternal', 'https://evil.test')).rejects.toThrow('Адрес не объявлен')
  await app.call('ui.openExternal', 'https://acme.test/pay')
  app.desktop.dialogs.answer.button = () => 0
  expect(await app.call('ui.openExternal', 'https://acme.test/pay')).toBeNull()
  expect(app.openAddress.mock.calls).toEqual([['https://acme.test/pay']])
})

test('a surface opens over the workspace that the user looks at, and replaces the one before it', async () => {
  const app = await openTestExtensions({ permissions: ['ui.surfaces'], tools: [] })
  await app.start()
  const openTab = () => app.call('ui.openTab', 'page', app.project)
  await expect(openTab()).rejects.toThrow('Откройте разрешённое рабочее пространство')
  await app.manager.updateWorkspaces(savedState([{ id: 'w', root: app.project }]))
  await openTab()
  const [runtime] = app.running()
  expect(runtime!.closeSurface).toHaveBeenCalledOnce()
  expect(runtime!.openSurface).toHaveBeenCalledWith('page', app.project, 'tab', app.desktop.windows.list()[0])
})
