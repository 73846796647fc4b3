// @vitest-environment happy-dom

import { fireEvent, screen, within } from '@testing-library/react'
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { button, isDisabled, press, renderPage } from '#pages/kit/ui/testing'
import type {
  CatalogItem,
  DiscoveryCandidate,
  DiscoveryJournal,
  DiscoveryPlan,
  DiscoveryRun,
  DiscoveryStart,
} from '#shared/library/items'
import { Discovery } from './index.ts'

const candidate = (id: string, automatic = true): DiscoveryCandidate => ({
  item: {
    id,
    slug: id,
    kind: 'mcp',
    title: { ru: `Сервер ${id}` },
    install: { via: 'mcp-add-json', name: id, mcpJson: { command: 'npx' } },
    inputs: [{ key: 'key', env: 'KEY', type: 'secret', required: true, labelRu: 'Ключ' }],
    icon: null,
    tags: [],
    popularity: {},
    pins: {},
  } satisfies CatalogItem,
  score: 1,
  automatic,
  reason: automatic ? 'Совпадения: git' : 'Нужна ручная установка',
  digest: '',
})
const candidates = ['a', 'b', 'c', 'd', 'e', 'f'].map((id) => candidate(id))
const chosenPlan: DiscoveryPlan = {
  id: 'plan',
  root: '/real/app',
  query: 'нужен git',
  candidates: [candidates[2]!, candidates[0]!],
  createdAt: 1,
  digest: 'digest',
}
const ready: DiscoveryRun = {
  id: 'run',
  planId: 'plan',
  digest: 'digest',
  state: 'ready',
  events: [{ at: 1, itemId: 'c', message: 'Пройдено' }],
  selected: 'c',
  payloadHash: 'tools',
  toolNames: ['echo'],
}

const journal: DiscoveryJournal = { plans: [], runs: [], registry: 'registry.example.test' }
const served = {
  discoveryList: vi.fn(async () => ({ ...journal })),
  discoverySearch: vi.fn(async () => ({ candidates, source: 'bundled' })),
  discoveryPlan: vi.fn(async () => chosenPlan),
  discoveryStart: vi.fn(async (_request: DiscoveryStart) => ready),
  discoveryActivate: vi.fn(async () => ready),
  pathInfo: vi.fn(async () => ({ exists: false, isDir: false })),
}
const close = vi.fn()
let bridge: FakeBridge

beforeEach(async () => {
  vi.clearAllMocks()
  Object.assign(journal, { plans: [], runs: [] })
  bridge = fakeBridge(served)
  await renderPage(<Discovery root="/app" initialQuery="нужен git" close={close} />)
  // Offered once the journal is there.
  await screen.findByRole('checkbox', { name: /registry\.example\.test/ })
})

const box = (name: RegExp) => screen.getByRole<HTMLInputElement>('checkbox', { name })
const tick = (name: RegExp) => act(async () => box(name).click())
const fill = (name: string, value: string) =>
  act(
    async () =>
      void fireEvent.change(screen.getByLabelText(name, { selector: 'input, textarea' }), { target: { value } }),
  )

async function prepare() {
  await press('Найти кандидатов')
  await tick(/^Сервер c/)
  await tick(/^Сервер a/)
  await press('Подготовить точный план')
}

test('a probe runs on exactly what was shown and allowed', async () => {
  await prepare()
  expect(served.discoveryPlan).toHaveBeenCalledWith('/app', 'нужен git', ['c', 'a'], undefined)
  const start = () => button('Запустить согласованную проверку')
  const [first] = screen.getAllByLabelText<HTMLInputElement>('Ключ · секрет', { selector: 'input' })
  expect(first!.type).toBe('password')

  await tick(/^Я проверил источники/)
  expect(isDisabled(start())).toBe(false)
  await act(async () => void fireEvent.change(first!, { target: { value: 'tok' } }))
  expect(isDisabled(start())).toBe(true)

  await fill('Обязательные MCP-инструменты (точные имена через запятую; необязательно)', ' echo, ,sum ')
  await tick(/^Я проверил источники/)
  await act(async () => start().click())
  expect(served.discoveryStart).toHaveBeenCalledWith({
    id: expect.stringMatching(/^[\da-f-]{36}$/),
    planId: 'plan',
    digest: 'digest',
    confirmed: true,
    allowLocal: false,
    inputs: { c: { key: 'tok' } },
    requiredTools: ['echo', 'sum'],
  })
  expect([isDisabled(start()), screen.queryByDisplayValue('tok')]).toEqual([true, null])

  // The same plan again is the same run, whatever the network did to the first answer.
  await tick(/^Я проверил источники/)
  await act(async () => start().click())
  const ids = () => served.discoveryStart.mock.calls.map(([{ id }]) => id)
  const [one, two] = ids()
  expect(two).toBe(one)

  // A run that failed can be tried again.
  journal.runs = [{ ...ready, id: one!, state: 'failed' }]
  await act(async () => bridge.emit('onDiscoveryChanged'))
  await tick(/^Я проверил источники/)
  await act(async () => start().click())
  expect(ids()[2]).not.toBe(one)
})

test('that a project takes no further server is said before anything is typed for it', async () => {
  served.pathInfo.mockResolvedValueOnce({ exists: true, isDir: false })
  await prepare()
  expect(served.pathInfo).toHaveBeenCalledWith('/real/app/.mcp.json')
  expect(screen.getByText(/^В проекте уже есть \.mcp\.json/)).toBeTruthy()
})

test('another question drops all that was found and prepared; another folder only the plan', async () => {
  await prepare()
  await fill('Папка проекта', '/other')
  expect(screen.queryByText('Разрешения перед проверкой')).toBeNull()
  expect(box(/^Сервер c/).checked).toBe(true)
  await fill('Какая возможность нужна?', 'го')
  expect(screen.queryByText(/^Сервер c/)).toBeNull()
  expect(isDisabled(button('Найти кандидатов'))).toBe(true)
})

test('at most five are chosen, and none that needs the hands of the user', async () => {
  served.discoverySearch.mockResolvedValueOnce({ candidates: [...candidates, candidate('x', false)], source: 'disk' })
  await press('Найти кандидатов')
  for (const id of 'abcde') await tick(new RegExp(`^Сервер ${id}`))
  expect([box(/^Сервер f/).disabled, box(/^Сервер x/).disabled]).toEqual([true, true])
  await tick(/^Сервер a/)
  expect([box(/^Сервер f/).disabled, box(/^Сервер x/).disabled]).toEqual([false, true])
})

test('only a phrase of its own goes to the public list', async () => {
  await tick(/registry\.example\.test/)
  expect(isDisabled(button('Найти кандидатов'))).toBe(true)
  await fill('Имя/тема для внешнего поиска латиницей, без секретов', 'git')
  await press('Найти кандидатов')
  expect(served.discoverySearch).toHaveBeenCalledWith('нужен git', 'git')
})

test('Escape waits for the search, and a failure says why', async () => {
  let fail = (_reason: Error) => {}
  served.discoverySearch.mockImplementationOnce(() => new Promise((_resolve, reject) => (fail = reject)))
  await press('Найти кандидатов')
  const leave = () => act(async () => void fireEvent.keyDown(document.activeElement!, { key: 'Escape' }))
  await leave()
  expect(close).not.toHaveBeenCalled()
  await act(async () => fail(new Error('нет сети')))
  expect(screen.getByRole('alert').textContent).toBe('нет сети')
  await leave()
  expect(close).toHaveBeenCalled()
})

test('what passed is activated by a permission of its own, and a running probe holds up the next', async () => {
  Object.assign(journal, { plans: [chosenPlan], runs: [ready] })
  await act(async () => bridge.emit('onDiscoveryChanged'))
  const log = screen.getByRole('combobox', { name: 'Проверка' })
  expect(within(log).getByText('Проверен, ещё не установлен · нужен git')).not.toBeNull()
  await act(async () => void fireEvent.change(log, { target: { value: 'run' } }))
  expect(isDisabled(button('Активировать проверенный пакет'))).toBe(true)
  await tick(/^Я просмотрел результат/)
  await press('Активировать проверенный пакет')
  expect(served.discoveryActivate).toHaveBeenCalledWith('run', 'tools', true)
  expect(isDisabled(button('Активировать проверенный пакет'))).toBe(true)

  journal.runs = [ready, { ...ready, id: 'next', state: 'probing' }]
  await act(async () => bridge.emit('onDiscoveryChanged'))
  expect(isDisabled(button('Найти кандидатов'))).toBe(true)
})
