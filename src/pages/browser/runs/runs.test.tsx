// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { isDisabled, renderPage } from '#pages/kit/ui/testing'
import { forgetTyped } from '#pages/model/chats'
import type { BrowserPaneState, BrowserRunConfig, BrowserRunRecord, LocalModelState } from '#shared/browser'
import { RunPanel } from './run-panel.tsx'

const CONFIG: BrowserRunConfig = {
  provider: 'local',
  model: 'multilingual',
  localUrl: '',
  minConfidence: 0.5,
  planner: 'codex',
  hasKey: false,
}
const READY: LocalModelState = { state: 'ready', message: 'готова', canInstall: true }
const RUN: BrowserRunRecord = {
  id: 'r',
  paneId: 'p',
  tabId: 't',
  owner: 'user',
  goal: 'Найди',
  state: 'running',
  startedAt: Date.now(),
  steps: 2,
  modelCalls: 3,
  inputTokens: 1,
  outputTokens: 1,
  message: 'Нажать «Искать»',
  events: [],
}

const bridge = {
  browserRunList: vi.fn(async (): Promise<BrowserRunRecord[]> => []),
  browserRunConfig: vi.fn(async () => CONFIG),
  browserRunLocalStatus: vi.fn(async () => READY),
  browserRunSave: vi.fn(async () => CONFIG),
  browserRunStart: vi.fn(async () => RUN),
  browserRunStop: vi.fn(async () => {}),
  browserRunInstall: vi.fn(async () => READY),
  browserRunLocalRemove: vi.fn(async () => READY),
}
beforeEach(() => {
  forgetTyped(() => true)
  fakeBridge(bridge)
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.clearAllMocks()
})

const show = (tabId = 't') =>
  renderPage(<RunPanel root="" onClose={vi.fn()} state={{ paneId: 'p', activeTabId: tabId } as BrowserPaneState} />)
const button = (name: string | RegExp) => screen.getByRole('button', { name })
const click = (name: string | RegExp) => act(async () => void fireEvent.click(button(name)))
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } })

test('a goal starts with the data for its fields, once every line of them is readable', async () => {
  await show()
  type('Задача быстрого браузера', 'Запиши меня')
  await click(/Данные и проверка/)
  type('Данные для полей', 'Имя = Мирон\n\n=Казань')
  await click('Выполнить')
  expect(screen.getByRole('alert').textContent).toBe('Данные полей: одна строка «Имя = Мирон» на каждое поле')
  type('Данные для полей', 'Имя = Мирон\n\nФормула= a=b ')
  type('Текст для проверки результата', 'Готово')
  const goal = screen.getByLabelText('Задача быстрого браузера')
  await act(async () => void fireEvent.keyDown(goal, { key: 'Enter', ctrlKey: true }))
  const inputs = { Имя: 'Мирон', Формула: 'a=b' }
  expect(bridge.browserRunStart.mock.calls).toEqual([
    ['p', 't', { goal: 'Запиши меня', inputs, expectedText: 'Готово' }],
  ])
  expect(screen.queryByRole('alert')).toBeNull()
})

test('an expected text is in sight when the panel opens again, and is for one goal only', async () => {
  await show()
  type('Задача быстрого браузера', 'Закажи')
  await click(/Данные и проверка/)
  type('Текст для проверки результата', 'Заказ оформлен')
  await renderPage(null)
  await show()
  expect(screen.getByLabelText<HTMLInputElement>('Текст для проверки результата').value).toBe('Заказ оформлен')
  await click('Выполнить')
  await click('Выполнить')
  type('Задача быстрого браузера', 'Найди')
  await click('Выполнить')
  expect(bridge.browserRunStart.mock.calls).toEqual([
    ['p', 't', { goal: 'Закажи', inputs: {}, expectedText: 'Заказ оформлен' }],
    ['p', 't', { goal: 'Закажи', inputs: {}, expectedText: 'Заказ оформлен' }],
    ['p', 't', { goal: 'Найди', inputs: {} }],
  ])
})

test('a run of another tab is shown while it goes, and can be stopped', async () => {
  bridge.browserRunList.mockResolvedValueOnce([RUN])
  await show('another')
  expect(screen.getByText('Выполняется')).toBeTruthy()
  await click('Стоп')
  expect(bridge.browserRunStop).toHaveBeenCalledWith('r')
  expect(screen.queryByText('Выполняется')).toBeNull()
})

test('another provider comes with its model', async () => {
  await show()
  await click('Модель')
  await act(
    async () => void fireEvent.change(screen.getByLabelText('Модель браузера'), { target: { value: 'openrouter' } }),
  )
  expect(bridge.browserRunSave).toHaveBeenCalledWith({ ...CONFIG, provider: 'openrouter', model: 'typesafe/zuz-1.13' })
})

test('a model that is missing can be installed, and one that is there removed', async () => {
  bridge.browserRunLocalStatus.mockResolvedValueOnce({ state: 'missing', message: 'не установлена', canInstall: true })
  await show()
  type('Задача быстрого браузера', 'Найди')
  expect(isDisabled(button('Выполнить'))).toBe(true)
  await click('Установить модель')
  expect(bridge.browserRunInstall).toHaveBeenCalledOnce()
  expect(isDisabled(button('Выполнить'))).toBe(false)
  await click('Модель')
  await click('Удалить модель')
  expect(bridge.browserRunLocalRemove).not.toHaveBeenCalled()
  await click('Удалить')
  expect(bridge.browserRunLocalRemove).toHaveBeenCalledOnce()
})
