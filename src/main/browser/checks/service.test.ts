import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { BrowserCommandError } from '#main/browser/automation'
import type { BrowserCheckStart } from '#shared/browser'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { BrowserChecksService } from './service.ts'
import type { CheckSession } from './steps.ts'

const target = { role: 'textbox', name: 'Почта' }
const scenario = {
  version: 1,
  id: '01234567-89ab-cdef-0123-456789abcdef',
  title: 'Вход',
  startUrl: 'https://site.example/',
  allowedOrigins: ['https://site.example'],
  viewport: { width: 1280, height: 800, mobile: false },
  steps: [
    { kind: 'type', target, input: 'email' },
    { kind: 'assertText', text: 'Здравствуйте' },
  ],
}
const RUN = '11111111-1111-4111-8111-111111111111'

let folder: string
const services: BrowserChecksService[] = []
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'checks-'))
})
afterEach(async () => {
  for (const service of services.splice(0)) await service.dispose()
  removeFolder(folder)
})

function createService() {
  const typed: string[] = []
  const close = vi.fn(async () => {})
  const changed = vi.fn()
  const commands = {
    navigate: vi.fn(async () => {}),
    refOf: async () => 'e1',
    type: async (_ref: string, text: string) => void typed.push(text),
    waitFor: vi.fn(async () => {}),
    async screenshot() {
      const path = join(folder, 'picture')
      writeFileSync(path, 'PNG')
      return { path, bytes: 3 }
    },
  }
  const session = { driver: commands, url: () => '', nextDownload: vi.fn(), close } as unknown as CheckSession
  const service = new BrowserChecksService({ directory: join(folder, 'checks'), open: async () => session, changed })
  services.push(service)
  const stateOf = async (id = RUN) => (await service.list()).runs.find((run) => run.id === id)
  return { service, commands, typed, close, changed, stateOf }
}

async function startable(service: BrowserChecksService): Promise<BrowserCheckStart> {
  const { digest } = await service.save(scenario)
  return { id: RUN, scenarioId: scenario.id, digest, confirmed: true, inputs: { email: 'a@b.c' }, uploads: {} }
}

test('a list of runs that cannot be read stays as it is, and keeps nobody from another run', async () => {
  mkdirSync(join(folder, 'checks/runs.json'), { recursive: true })
  const { service, stateOf } = createService()
  await service.start(await startable(service))
  await vi.waitFor(async () => expect((await stateOf())?.state).toBe('passed'))
})

test('a run tells its steps, keeps their pictures and forgets what was typed', async () => {
  const { service, typed, close, stateOf } = createService()
  await service.start(await startable(service))
  await vi.waitFor(async () => expect((await stateOf())?.state).toBe('passed'))
  const run = await stateOf()
  expect(run?.events.map(({ step, state, message }) => `${step} ${state} ${message}`)).toEqual([
    '-1 running Открытие начальной страницы',
    '0 running type',
    '0 passed type',
    '1 running assertText',
    '1 passed assertText',
  ])
  expect(run).toMatchObject({ assertions: 1, title: 'Вход' })
  expect(typed).toEqual(['a@b.c'])
  expect(close).toHaveBeenCalledOnce()
  expect(await service.screenshot(RUN, 1)).toBe(`data:image/png;base64,${btoa('PNG')}`)
  for (const [id, step] of [
    [RUN, 2],
    ['../runs', 0],
    [RUN, '0'],
  ] as const)
    await expect(service.screenshot(id, step)).rejects.toThrow('Снимок не найден')
  expect(JSON.stringify([run, readdirSync(join(folder, 'checks'))])).not.toContain('a@b.c')
})

test('a start is refused for the first reason that holds', async () => {
  const { service, commands, stateOf } = createService()
  const input = await startable(service)
  const refused = (change: Partial<BrowserCheckStart>, why: string) =>
    expect(service.start({ ...input, ...change })).rejects.toThrow(why)
  await refused({ id: 'x' }, 'Нужен уникальный ID запуска')
  await refused({ confirmed: false }, 'Подтвердите точный сценарий и его внешние действия')
  await refused({ digest: '' }, 'Подтвердите точный сценарий и его внешние действия')
  await refused({ inputs: {} }, 'Заполните входной параметр: email')
  await refused({ inputs: { email: 'a\0' } }, 'Заполните входной параметр: email')
  commands.waitFor.mockImplementation(() => new Promise(() => {}))
  await service.start(input)
  // The page may have lost the first answer.
  expect(await service.start(input)).toMatchObject({ id: RUN })
  await refused({ scenarioId: '' }, 'ID запуска уже занят')
  const other = RUN.replaceAll('1', '2')
  await refused({ id: other }, 'Дождитесь завершения текущей проверки или остановите её')
  service.stop(other)
  service.stop(RUN)
  await vi.waitFor(async () => expect((await stateOf())?.state).toBe('cancelled'))
  expect((await stateOf())?.events.at(-1)).toMatchObject({ state: 'cancelled', message: 'Остановлено пользователем' })
  await vi.waitFor(() => service.start({ ...input, id: other }))
  await service.dispose()
})

test.each([
  [new BrowserCommandError('wait_timeout', 'нет текста'), 'Ошибка: wait_timeout'],
  [new Error('секрет'), 'Шаг не прошёл. Проверьте страницу и параметры; автоматического повтора не было.'],
])('a failed step ends the run: %s', async (error, message) => {
  const { service, commands, stateOf } = createService()
  commands.waitFor.mockRejectedValue(error)
  await service.start(await startable(service))
  await vi.waitFor(async () => expect((await stateOf())?.state).toBe('failed'))
  expect((await stateOf())?.events.at(-1)).toMatchObject({ step: 1, state: 'failed', message })
})

test('a scenario is saved only over the version that was read', async () => {
  const { service, changed } = createService()
  const first = await service.save(scenario)
  const second = await service.save({ ...scenario, title: 'Другое' }, first.digest)
  for (const digest of [first.digest, undefined])
    await expect(service.save(scenario, digest)).rejects.toThrow(
      'Сценарий изменился. Перечитайте его перед сохранением.',
    )
  await expect(service.save({ ...scenario, version: 2 })).rejects.toThrow('Некорректная версия')
  expect(changed).toHaveBeenCalledTimes(2)
  expect((await createService().service.list()).scenarios).toEqual([second])
})

test('a run that the end of the application cut off is interrupted', async () => {
  const { service, commands } = createService()
  commands.waitFor.mockImplementation(() => new Promise(() => {}))
  await service.start(await startable(service))
  await vi.waitFor(() => expect(commands.waitFor).toHaveBeenCalled())
  await service.dispose()
  expect((await createService().service.list()).runs).toMatchObject([
    { state: 'interrupted', endedAt: expect.any(Number) },
  ])
})

test('a run that cannot be written down does not begin, and stands in no list', async () => {
  const { service, commands, stateOf } = createService()
  const input = await startable(service)
  mkdirSync(join(folder, 'checks/runs.json')) // a folder takes no text
  await expect(service.start(input)).rejects.toThrow()
  expect(commands.navigate).not.toHaveBeenCalled()
  expect(await stateOf()).toBeUndefined()
  removeFolder(join(folder, 'checks/runs.json'))
  expect(await service.start(input)).toMatchObject({ state: 'running' })
})

test('a run that the full disk ends is told as ended', async () => {
  const { service, commands, changed, stateOf } = createService()
  const told: unknown[] = []
  changed.mockImplementation(async () => void told.push((await stateOf())?.state))
  commands.waitFor.mockImplementation(async () => {
    rmSync(join(folder, 'checks'), { recursive: true })
    writeFileSync(join(folder, 'checks'), '') // nothing can be written there any more
  })
  await service.start(await startable(service))
  await vi.waitFor(() => expect(told.at(-1)).toBe('failed'))
})
