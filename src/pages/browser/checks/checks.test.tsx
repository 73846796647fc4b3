// @vitest-environment happy-dom

import { act, fireEvent, screen, within } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { isDisabled, press, renderPage } from '#pages/kit/ui/testing'
import { forgetTyped } from '#pages/model/chats'
import type { BrowserCheckRun, BrowserScenario, BrowserChecks as Saved, SavedBrowserScenario } from '#shared/browser'
import { BrowserChecks } from './browser-checks.tsx'

const TAB = {
  id: 't',
  url: 'http://localhost:3000/login',
  title: '',
  loading: false,
  canGoBack: false,
  canGoForward: false,
}
const state = { paneId: 'b', owned: true, profileId: '', tabs: [TAB], activeTabId: 't', error: null }
const button = { role: 'button', name: 'Ещё' }
const run: BrowserCheckRun = {
  id: 'r',
  scenarioId: 's',
  title: 'Вход',
  digest: 'd',
  startedAt: 1,
  state: 'running',
  assertions: 0,
  events: [{ seq: 1, at: 1, step: -1, state: 'running', message: 'Открытие начальной страницы' }],
}

let saved: Saved
let bridge: FakeBridge
const onClose = vi.fn()
const main = {
  browserChecksList: async () => saved,
  browserChecksTargets: async () => [{ role: 'textbox', name: 'Почта' }, button, button],
  browserChecksSave: vi.fn(async (scenario: BrowserScenario): Promise<SavedBrowserScenario> => {
    const stored = { scenario, digest: 'd1', updatedAt: 1 }
    saved = { ...saved, scenarios: [stored] }
    return stored
  }),
  browserChecksStart: vi.fn(async () => run),
}

const enter = (name: string, value: string) =>
  act(
    async () => void fireEvent.change(screen.getByLabelText(name, { selector: 'input,select' }), { target: { value } }),
  )

const open = () => renderPage(<BrowserChecks state={state} root="" onClose={onClose} />)

beforeEach(async () => {
  saved = { scenarios: [], runs: [] }
  vi.clearAllMocks()
  bridge = fakeBridge(main)
  forgetTyped(() => true)
  await open()
})

test('a check is built from the elements of the tab, saved, and started with values of its own', async () => {
  await press('Получить элементы текущей вкладки')
  const twins = screen.getAllByRole<HTMLOptionElement>('option', { name: 'button «Ещё» — неоднозначно' })
  expect(twins.map(({ disabled }) => disabled)).toEqual([true, true])

  await press('Добавить шаг')
  expect(screen.getByRole('alert').textContent).toBe('Выберите элемент из снимка страницы')
  await enter('Действие', 'type')
  await enter('Элемент', '0')
  await enter('Имя параметра (например email; значение вводится перед запуском)', 'email')
  await press('Добавить шаг')
  await press('Сохранить сценарий')
  expect(screen.getByRole('alert').textContent).toBe('Добавьте хотя бы одну проверку результата')
  await enter('Действие', 'assertText')
  await enter('Значение', 'Здравствуйте')
  await press('Добавить шаг')
  await press('Сохранить сценарий')
  expect(main.browserChecksSave.mock.calls[0]![0]).toMatchObject({
    title: 'Проверка приложения',
    startUrl: TAB.url,
    allowedOrigins: ['http://localhost:3000'],
    steps: [{ kind: 'type', target: { role: 'textbox', name: 'Почта' }, input: 'email' }, { kind: 'assertText' }],
  })

  const consent = () => screen.getByRole('checkbox', { name: /^Разрешаю/ })
  fireEvent.click(consent())
  await enter('email', 'a@b.c')
  // What is sent has changed since the consent.
  expect(isDisabled(screen.getByRole('button', { name: 'Запустить проверку' }))).toBe(true)
  fireEvent.click(consent())
  await press('Запустить проверку')
  const started = { digest: 'd1', confirmed: true, inputs: { email: 'a@b.c' }, uploads: {} }
  expect(main.browserChecksStart).toHaveBeenCalledWith(expect.objectContaining(started))
  expect(screen.getByLabelText<HTMLInputElement>('email', { selector: 'input' }).value).toBe('')

  await enter('Название', 'Иначе')
  expect(screen.queryByRole('button', { name: 'Запустить проверку' })).toBeNull()
})

test('a run is followed while it goes on, and folds up when it has ended', async () => {
  const told = async (runs: BrowserCheckRun[]) => {
    saved = { ...saved, runs }
    await act(async () => bridge.emit('onBrowserChecksChanged'))
  }
  await told([run])
  const entry = () => within(screen.getByText('Вход ·', { exact: false }).closest('li')!)
  expect(entry().getByText('#0 выполняется: Открытие начальной страницы')).toBeTruthy()
  const fold = () => screen.getByText('Шаги и снимки').closest('details')!
  expect(fold().open).toBe(true)
  await told([{ ...run, state: 'failed' }])
  expect(entry().getByText('не пройдена')).toBeTruthy()
  expect(fold().open).toBe(false)
  expect(screen.queryByRole('button', { name: 'Стоп' })).toBeNull()
})

test('steps that were never saved wait for the next time, and go only if the user agrees', async () => {
  await enter('Действие', 'assertText')
  await enter('Значение', 'Да')
  await press('Добавить шаг')
  for (const [answer, closed, left] of [
    ['Отмена', 0, 1],
    ['Отбросить', 1, 0],
  ] as const) {
    await press('Закрыть')
    await press(answer)
    expect(onClose).toHaveBeenCalledTimes(closed)
    await renderPage(null)
    await open()
    expect(screen.queryAllByRole('button', { name: /^Удалить шаг/ })).toHaveLength(left)
  }
})

test('a dialog with a request under way stays open', async () => {
  main.browserChecksSave.mockReturnValueOnce(new Promise(() => {}))
  await enter('Действие', 'assertText')
  await enter('Значение', 'Да')
  await press('Добавить шаг')
  await press('Сохранить сценарий')
  fireEvent.keyDown(document.body, { key: 'Escape' })
  expect(onClose).not.toHaveBeenCalled()
})
