import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { BrowserCommandError } from '#main/browser/automation'
import type { BrowserRunConfig } from '#shared/browser'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { chatModel } from './decision/chat-model.ts'
import type { Helper } from './helper.ts'
import { checkRunRequest } from './request.ts'
import type { Commands } from './run.ts'
import { createRunService } from './service.ts'
import { createRunSettings } from './settings.ts'

const root = mkdtempSync(join(tmpdir(), 'browser-runs-'))
let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(root, 'run-'))
})
afterAll(() => removeFolder(root))

const CONFIG: BrowserRunConfig = {
  provider: 'openrouter',
  model: 'm',
  localUrl: '',
  minConfidence: 0.5,
  planner: 'codex',
  hasKey: true,
}

/** A page whose button leads to the result, and a model that answers one decision after the other. */
async function setUp(...decisions: object[]) {
  let text = 'button "Купить" e1\ntextbox "Имя" e2'
  const facts = () => ({ url: 'https://shop.test/a', title: 'Магазин' })
  const acted = async () => ({ ...facts(), navigated: false })
  const driver = {
    snapshot: vi.fn(async () => ({ ...facts(), text, omitted: 0 })),
    click: vi.fn(async () => {
      text = 'paragraph "Заказ принят"'
      return acted()
    }),
    type: vi.fn(acted),
    fillForm: vi.fn(acted),
    pressKey: vi.fn(acted),
    navigate: vi.fn(acted),
    scroll: vi.fn(async () => ({ ...(await acted()), moved: true })),
    async waitFor({ text: wanted = '' }) {
      if (!text.includes(wanted)) throw new BrowserCommandError('wait_timeout', 'не дождались')
      return { ...facts(), waitedMs: 0 }
    },
  } satisfies Commands
  const ask = vi.fn(async (_system: string, _user: string, signal: AbortSignal) => {
    const next = decisions.shift()
    // A model that says nothing more thinks until it is stopped.
    if (!next) await new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
    return { text: JSON.stringify(next), inputTokens: 10, outputTokens: 1 }
  })
  const helper = { plan: vi.fn(), advise: vi.fn(), verify: vi.fn() } satisfies Record<keyof Helper, unknown>
  const drivers = new Map<string, Commands>([['t', driver]])
  const spawned = vi.fn((): string | undefined => undefined)
  const model = vi.fn(async () => ({ name: 'm', ask }))
  const service = () =>
    createRunService({
      folder,
      driver: (_paneId, tabId) => drivers.get(tabId),
      spawned,
      activity() {},
      changed() {},
      config: async () => CONFIG,
      model,
      helper: () => helper,
    })
  const runs = await service()
  /** The run at its end. */
  const run = async (request: object) => {
    const { id } = runs.start('p', 't', 'user', { goal: 'Купи', ...request })
    return runs.wait(id, 'user', 60_000)
  }
  return { driver, drivers, spawned, ask, model, helper, runs, run, service }
}

const CLICK = { action: 'click', ref: 'e1', confidence: 0.9 }
const DONE = { action: 'done', answer: 'Куплено', confidence: 0.9 }

test('a run ends when the expected text has come, and is still known after a restart', async () => {
  const { driver, run, service } = await setUp({ action: 'fill', ref: 'e2', input: 'Имя' }, CLICK)
  const record = await run({ inputs: { Имя: 'Мирон' }, expectedText: 'Заказ принят' })
  expect(record).toMatchObject({ state: 'completed', steps: 2, modelCalls: 2, inputTokens: 20, model: 'm' })
  expect(record.evidence).toMatchObject([{ quote: 'Заказ принят', url: 'https://shop.test/a' }])
  expect(driver.fillForm).toHaveBeenCalledWith([{ ref: 'e2', value: 'Мирон' }])
  expect((await service()).list('p')).toEqual([record])
})

test.each([
  {
    name: 'confirmed by the helper, with what really stands on the page',
    verdict: { done: true, answer: 'Заказ есть', evidence: [{ quote: 'Заказ принят' }, { quote: 'выдумка' }] },
    found: { state: 'completed', answer: 'Заказ есть', evidence: [{ quote: 'Заказ принят' }] },
  },
  {
    name: 'that nobody could check',
    verdict: new Error('Codex не установлен'),
    found: { state: 'needs_agent', message: expect.stringMatching(/результат не проверен\. Codex не установлен/) },
  },
])('a result $name', async ({ verdict, found }) => {
  const { helper, run } = await setUp(CLICK, DONE)
  if (verdict instanceof Error) helper.verify.mockRejectedValue(verdict)
  else helper.verify.mockResolvedValue(verdict)
  expect(await run({})).toMatchObject(found)
})

test('a result is checked on the whole page, of which the model knows that it has the beginning', async () => {
  const { driver, ask, helper, run } = await setUp(DONE)
  const text = `${'paragraph "Товар за 900 ₽"\n'.repeat(1000)}paragraph "Товар за 100 ₽"`
  driver.snapshot.mockResolvedValue({ url: 'https://shop.test/a', title: '', text, omitted: 0 })
  helper.verify.mockResolvedValue({ done: true, answer: '', evidence: [{ quote: 'Товар за 100 ₽' }] })
  expect(await run({})).toMatchObject({ state: 'completed' })
  expect(ask.mock.calls[0]![1]).toMatch(/900 ₽[^1]*Это только начало страницы/)
  expect(helper.verify.mock.calls[0]![0]).toContain('Товар за 100 ₽')
})

test.each([
  {
    name: 'the model needs the human',
    decisions: [{ action: 'stuck', reason: 'Нужен вход' }],
    message: /^Нужен вход$/,
  },
  { name: 'the steps are over', decisions: [CLICK], request: { maxSteps: 1 }, message: /Шаги закончились/ },
  {
    name: 'the page is on no allowed site',
    decisions: [],
    request: { allowedOrigins: ['https://other.test'] },
    message: /за разрешённые сайты: https:\/\/shop\.test/,
  },
])('a run is handed over when $name', async ({ decisions, request = {}, message }) => {
  const { run } = await setUp(...decisions)
  expect(await run(request)).toMatchObject({ state: 'needs_agent', message: expect.stringMatching(message) })
})

test.each([
  {
    name: 'once when the helper sees that it is done, though the expected text never comes',
    request: { expectedText: 'Заказ оформлен' },
    verdict: { done: true, evidence: [{ quote: 'Заказ принят' }] },
    times: 1,
  },
  {
    name: 'once when the helper says that it is done, without a word of proof on the page',
    verdict: { done: true, evidence: [{ quote: 'выдумка' }] },
    times: 1,
  },
  {
    name: 'twice at most when no check finds it done',
    request: { expectedText: 'Заказ оформлен' },
    verdict: { done: false, reason: 'нет подтверждения', evidence: [] },
    times: 2,
  },
])('a run buys $name', async ({ request, verdict, times }) => {
  const { driver, helper, run } = await setUp(CLICK, DONE, CLICK, DONE, CLICK, DONE, CLICK)
  helper.verify.mockResolvedValue(verdict)
  expect(await run({ ...request, maxSteps: 4 })).toMatchObject({
    state: 'needs_agent',
    message: 'Результат не подтвердился. Посмотрите на страницу.',
  })
  expect(driver.click).toHaveBeenCalledTimes(times)
})

test('a text that stood on the page before proves no result', async () => {
  const { helper, run } = await setUp(DONE, DONE)
  helper.verify.mockResolvedValue({ done: false, reason: 'ничего не куплено', evidence: [] })
  expect(await run({ expectedText: 'Купить' })).toMatchObject({ state: 'needs_agent' })
})

test.each([
  ['Мирон', 'Сохранено', 'completed'],
  ['Мирон', 'textbox "Имя" = "Мирон"', 'needs_agent'],
  ['Лев', 'img "Мирон"', 'completed'], // drawn nowhere, and not typed either
])('a result that is not drawn is judged by the helper: with %j typed, %j makes it %s', async (typed, quote, state) => {
  const { driver, drivers, helper, run } = await setUp({ action: 'fill', ref: 'e2', text: typed, submit: true }, DONE)
  const waitFor: Commands['waitFor'] = async ({ text, beyondTyped }) => {
    const isTyped = driver.type.mock.calls.length > 0
    if (text && (beyondTyped || !isTyped)) throw new BrowserCommandError('wait_timeout', 'не дождались')
    return { url: '', title: '', waitedMs: 0 }
  }
  drivers.set('t', { ...driver, waitFor })
  driver.snapshot.mockResolvedValue({
    url: 'https://shop.test/a',
    title: '',
    text: `textbox "Имя" = "${typed}" e2\n"Сохранено"\nimg "Мирон"`,
    omitted: 0,
  })
  helper.verify.mockResolvedValue({ done: true, evidence: [{ quote }] })
  expect(await run({ expectedText: 'мирон' })).toMatchObject({ state, plannerCalls: 1 })
})

test.each([
  ['Мирон', 'Мирон'],
  ['7707083893', 'ПАО Сбербанк'],
])('while %j is typed, the suggestion %j ends no run', async (text, expectedText) => {
  const { driver, drivers, helper, run } = await setUp({ action: 'fill', ref: 'e2', text }, CLICK, DONE)
  const waitFor = async () => {
    if (driver.fillForm.mock.calls.length === 0) throw new BrowserCommandError('wait_timeout', 'не дождались')
    return { url: '', title: '', waitedMs: 0 }
  }
  drivers.set('t', { ...driver, waitFor })
  helper.verify.mockResolvedValue({ done: true, evidence: [{ quote: 'Заказ принят' }] })
  expect(await run({ expectedText })).toMatchObject({ state: 'completed', steps: 2, plannerCalls: 1 })
})

test('slips end a run only when they come in a row', async () => {
  const key = (at: number) => ({ action: 'key', key: `F${at}`, confidence: 0.9 })
  const lost = (at: number) => ({ action: 'click', ref: `e9${at}`, confidence: 0.9 })
  const steps = Array.from({ length: 20 }, (_, at) => (at % 4 === 3 ? lost(at) : key(at)))
  const { driver, run } = await setUp(...steps, lost(1), lost(2), lost(3), lost(4))
  driver.click.mockRejectedValue(new BrowserCommandError('stale_ref', 'нет элемента — возьми ref из browser_snapshot'))
  expect(await run({ maxSteps: 60 })).toMatchObject({
    state: 'needs_agent',
    steps: 15,
    message: 'Шаг не удаётся несколько раз подряд. Посмотрите на страницу.',
  })
})

test('where the model is unsure, the helper chooses the step', async () => {
  const { driver, helper, run } = await setUp({ action: 'open', url: 'https://x.test', confidence: 0.1 })
  helper.advise.mockResolvedValue({ next: CLICK, confidence: 1 })
  expect(await run({ expectedText: 'Заказ принят' })).toMatchObject({ state: 'completed', plannerCalls: 1 })
  expect(driver.navigate).not.toHaveBeenCalled()
})

test('a run follows the tab that its click has opened', async () => {
  const { drivers, spawned, driver, run } = await setUp(CLICK)
  drivers.set('new', {
    ...driver,
    snapshot: async () => ({ url: 'https://new.test/', title: '', text: '', omitted: 0 }),
  })
  driver.click.mockImplementationOnce(async () => {
    spawned.mockReturnValueOnce('new')
    return { url: '', title: '', navigated: false }
  })
  expect(await run({ maxSteps: 1 })).toMatchObject({ tabId: 't', activeTabId: 'new' })
})

test('one run at a time in a tab; a stop ends it, and so does the end of the application', async () => {
  const { runs, ask, service } = await setUp()
  const start = () => runs.start('p', 't', 'user', { goal: 'Купи' })
  const first = start()
  expect(start).toThrow('Во вкладке уже выполняется задача')
  await vi.waitFor(() => expect(ask).toHaveBeenCalled())
  runs.stop(first.id)
  expect(await runs.wait(first.id, 'user', 1000)).toMatchObject({ state: 'cancelled', message: 'Задача остановлена.' })
  expect(() => runs.stop(first.id, 'another')).toThrow('Задача не найдена')

  const second = start()
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(2))
  await runs.dispose()
  expect(runs.busy('p', 't')).toBe(false)
  expect((await service()).list('p')).toMatchObject([{ id: second.id, state: 'interrupted' }, { state: 'cancelled' }])
  expect(() => runs.start('p', 'gone', 'user', { goal: 'Купи' })).toThrow('Вкладка закрыта')
})

test.each([
  ['does not answer', () => fetch('http://127.0.0.1:9'), /^Модель не отвечает: /],
  ['fails after it has begun', async () => new Response('{"error":{"message":"нет денег"}}'), /: нет денег$/],
  ['answers no JSON', async () => new Response('<html>'), /^Помощник не нашёл следующего шага/],
])('the user reads why when the model %s', async (_, answer, reason) => {
  const { model, run } = await setUp()
  model.mockResolvedValue(chatModel({ base: '', model: 'm', key: '', fetch: answer }) as never)
  expect(await run({})).toMatchObject({ state: 'needs_agent', message: expect.stringMatching(reason) })
})

test('a run that a crash cut off days ago did not last until now', async () => {
  const left = { id: 'r', paneId: 'p', state: 'running', startedAt: 1000, events: [] }
  writeFileSync(join(folder, 'runs.json'), JSON.stringify([left]))
  const { runs } = await setUp()
  expect(runs.list('p')).toMatchObject([{ state: 'interrupted', startedAt: 1000, endedAt: 1000 }])
})

test('a run whose model takes minutes to load can be stopped', async () => {
  const { runs, model } = await setUp()
  model.mockReturnValue(new Promise(() => {}))
  const { id } = runs.start('p', 't', 'user', { goal: 'Купи' })
  await vi.waitFor(() => expect(model).toHaveBeenCalled())
  runs.stop(id)
  expect(await runs.wait(id, 'user', 10_000)).toMatchObject({ state: 'cancelled' })
})

test.each([
  [{}, 'Укажите задачу'],
  [{ goal: ' ' }, 'Задача: от 1 до 4000 символов'],
  [{ goal: 'a', steps: [] }, 'План: от 1 до 24 коротких команд, до 600 символов каждая'],
  [{ goal: 'a', inputs: { 'API key': 'x' } }, 'Данные для полей: непустые подписи и значения, без паролей и ключей'],
  [
    { goal: 'a', inputs: Object.fromEntries([...Array(17).keys()].map((n) => [`f${n}`, 'x'])) },
    'Не более 16 значений для полей',
  ],
  [{ goal: 'a', expectedText: 5 }, 'Некорректный признак готовности'],
  [{ goal: 'a', allowedOrigins: ['https://a.test/path'] }, 'Укажите origin сайта без пути'],
  [{ goal: 'a', maxSteps: 61 }, 'Лимит: 1–60 шагов, 1–300 секунд'],
])('a request is refused: %o', (request, reason) => {
  expect(() => checkRunRequest(request)).toThrow(reason)
})

test('settings keep keys sealed, and take only models on this computer', async () => {
  let available = false
  const keychain = {
    available: () => available,
    encrypt: (text: string) => Buffer.from(text).reverse(),
    decrypt: (sealed: Uint8Array) => Buffer.from(sealed).reverse().toString(),
  }
  const settings = createRunSettings(folder, keychain)
  const refused = (input: object) => settings.save(input).catch(({ message }) => message)
  expect(await refused({ localUrl: 'http://192.168.0.5:1' })).toBe(
    'Локальная модель должна быть доступна через localhost',
  )
  expect(await refused({ localUrl: 'localhost:1' })).toBe('Проверьте адрес локальной модели')
  expect(await refused({ minConfidence: 2 })).toBe('Проверьте настройки модели')
  expect(await refused({ provider: 'openrouter', apiKey: 'k' })).toContain('нужна защищённая ключница ОС')
  available = true
  expect(await settings.save({ provider: 'openrouter', apiKey: 'key' })).toMatchObject({ hasKey: true })
  const later = createRunSettings(folder, keychain)
  expect([await later.secret(), JSON.stringify(await later.config())]).toEqual([
    'key',
    expect.not.stringContaining('key"'),
  ])
  expect(await later.save({ apiKey: '' })).toMatchObject({ provider: 'openrouter', hasKey: false })
})

test('who takes his browser from agents stops what they pursue there, and nothing of his own', async () => {
  const { runs, ask, drivers, driver } = await setUp()
  drivers.set('own', driver)
  const of = (tabId: string, owner: string) => runs.start('p', tabId, owner, { goal: 'Купи' }).id
  const [agents, own] = [of('t', 'pane-1'), of('own', 'user')]
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(2))
  runs.stopAgents()
  expect(await runs.wait(agents, 'pane-1', 1000)).toMatchObject({ state: 'cancelled' })
  expect(await runs.wait(own, 'user', 0)).toMatchObject({ state: 'running' })
  await runs.dispose()
})
