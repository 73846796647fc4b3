// @vitest-environment happy-dom

import { act, fireEvent, screen, within } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { button, isDisabled, press, renderPage } from '#pages/kit/ui/testing'
import type { ExtensionLogEntry, ExtensionOverview, InstalledExtension } from '#shared/library/items'
import { ExtensionsSettings } from './extensions-settings.tsx'
import { newestNotice } from './newest-notice.ts'
import { ExtensionNotices } from './notices.tsx'

const calc: InstalledExtension = {
  manifest: {
    manifestVersion: 1,
    id: 'acme.calc',
    name: 'Счёт',
    version: '1.0.0',
    publisher: 'Acme',
    description: 'Считает.',
    engines: { yelto: '^2.0.0' },
    main: 'main.js',
    pages: [{ id: 'page', title: 'Страница', entry: 'page.html' }],
    permissions: ['storage', 'credentials', 'background', 'workspace.read', 'agentTools'],
    network: [{ origin: 'https://acme.test', methods: ['GET'] }],
  },
  enabled: false,
  active: false,
  grants: [],
  workspaceRoots: [],
  agentRoots: [],
  connections: [],
  logs: [],
}

let list: ExtensionOverview
const control = vi.fn(async (action: string, _input?: Record<string, unknown>): Promise<unknown> => {
  return action === 'list' ? list : undefined
})

async function open(extension: Partial<InstalledExtension>, overview: Partial<ExtensionOverview> = {}) {
  list = { extensions: [{ ...calc, ...extension }], providers: [], networks: [], selections: [], ...overview }
  const bridge = fakeBridge({ extensionsControl: control as never })
  await renderPage(<ExtensionsSettings />)
  return bridge
}
const choose = (name: string, value: string) =>
  act(async () => void fireEvent.change(screen.getByRole('combobox', { name }), { target: { value } }))
const actions = () => control.mock.calls.filter(([action]) => action !== 'list')

beforeEach(() => void control.mockClear())
afterEach(() => void vi.useRealTimers())

test('a new extension is offered only what gives it no power over agents, files and the background', async () => {
  await open({})
  const ticked = screen.getAllByRole<HTMLInputElement>('checkbox').filter(({ checked }) => checked)
  expect(ticked.map((box) => box.getAttribute('aria-label'))).toEqual([
    'Собственное хранилище',
    'Подключения к сервису',
  ])
  await act(async () => screen.getByRole('checkbox', { name: 'Инструменты для агентов' }).click())
  await press('Включить')
  expect(actions()).toEqual([['enable', { id: 'acme.calc', grants: ['storage', 'credentials', 'agentTools'] }]])
})

test('an extension that was switched on without permissions shows none as given', async () => {
  await open({ enabled: true })
  expect(screen.getAllByRole<HTMLInputElement>('checkbox').filter(({ checked }) => checked)).toEqual([])
})

test('one action at a time runs, and the reason of its failure stands over the list as it is then', async () => {
  await open({ enabled: true })
  let refuse = (_: Error) => {}
  control.mockImplementationOnce(() => new Promise((_, reject) => (refuse = reject)))
  await press('Выключить')
  expect(isDisabled(button('Перезапустить'))).toBe(true)
  expect(screen.getByText('Выполняется…')).toBeTruthy()
  list = { ...list, extensions: [{ ...calc, enabled: true, active: true }] }
  await act(async () => refuse(new Error('Выключение отменено')))
  expect(screen.getByRole('alert').textContent).toBe('Выключение отменено')
  expect(within(screen.getByRole('region', { name: 'Счёт' })).getByText('Работает')).toBeTruthy()
})

test('an extension can be switched off while its own command goes on', async () => {
  const commands = [{ id: 'count', title: 'Посчитать' }]
  await open({ enabled: true, manifest: { ...calc.manifest, commands } })
  control.mockImplementationOnce(() => new Promise(() => {}))
  await press('Посчитать')
  await press('Отозвать доступ к папкам')
  await press('Выключить')
  expect(actions().map(([action]) => action)).toEqual(['command', 'revokeRoots', 'disable'])
})

test('the key of a service leaves the page at once', async () => {
  await open({})
  const field = screen.getByLabelText<HTMLInputElement>('Ключ сервиса', { selector: 'input' })
  expect(isDisabled(button('Сохранить подключение'))).toBe(true)
  await act(async () => void fireEvent.change(field, { target: { value: 'k-1' } }))
  await press('Сохранить подключение')
  expect(field.value).toBe('')
  const connection = { key: 'default', origin: 'https://acme.test', header: 'Authorization', secret: 'k-1' }
  expect(actions()).toEqual([['credential', { id: 'acme.calc', ...connection }]])
})

test('another provider empties the chosen model', async () => {
  const models = [{ id: 'm', title: 'М' }]
  const providers = ['a/x', 'b/y'].map((key) => ({ key, title: key, protocols: ['anthropic-messages'], models }))
  await open({ agentRoots: ['/w/app'] }, { providers })
  await choose('AI-провайдер', 'a/x')
  await choose('Модель', 'm')
  await choose('AI-провайдер', 'b/y')
  await press('Применить к новым сессиям')
  const selection = { engine: 'claude', ai: 'b/y', network: '', model: '' }
  expect(actions()).toEqual([['selection', { id: 'acme.calc', root: '/w/app', selection }]])
})

test('the form begins with what is chosen, also where it is not offered now, and leads back from a lost permission', async () => {
  const chosen = { root: '/w/app', engine: 'claude', ai: 'b/y', network: 'acme.calc/vpn', model: 'm' } as const
  const providers = [{ key: 'b/y', title: 'Y', protocols: [], models: [{ id: 'm', title: 'М' }] }]
  await open({ enabled: true }, { providers, selections: [chosen] })
  expect(screen.getByText(/Новые сессии не запустятся: Claude Code в \/w\/app/)).toBeTruthy()
  const shown = () =>
    ['AI-провайдер', 'Модель', 'VPN-провайдер'].map((name) => screen.queryByLabelText<HTMLSelectElement>(name)?.value)
  expect(shown()).toEqual(['b/y', 'm', 'acme.calc/vpn'])
  await choose('Агент', 'codex')
  expect(shown()).toEqual(['', undefined, ''])
  await choose('Агент', 'claude')
  await choose('VPN-провайдер', '')
  await press('Применить к новым сессиям')
  const selection = { engine: 'claude', ai: 'b/y', network: '', model: 'm' }
  expect(actions()).toEqual([['selection', { id: 'acme.calc', root: '/w/app', selection }]])
})

test('what was chosen of an extension that is in the list no longer can be taken back', async () => {
  const selections = (['acme.calc/vpn', 'gone/vpn'] as const).map((network, place) => {
    return { root: `/w/${place}`, engine: 'claude', network, model: '' } as const
  })
  await open({ enabled: true, agentRoots: ['/w/0'] }, { selections })
  expect(screen.getByText(/Новые сессии не запустятся/).textContent).toContain('Claude Code в /w/1')
  await press('Вернуть обычные подключения')
  expect(actions()).toEqual([['selection', { root: '/w/1', selection: { engine: 'claude' } }]])
})

const entry = (seconds: number, message: string, toast?: true): ExtensionLogEntry => ({
  time: new Date(seconds * 1000).toISOString(),
  message,
  toast,
})

test.each([
  ['nothing newer', [entry(10, 'a', true)], undefined],
  ['a line of the log', [entry(11, 'a')], undefined],
  ['the newest of several', [entry(11, 'a', true), entry(13, 'c', true), entry(12, 'b', true)], 'c'],
])('a notice after %s', (_name, logs, message) => {
  expect(newestNotice([{ ...calc, logs }], new Date(10_000).toISOString())?.message).toBe(message)
})

test('a notice goes after six seconds, which begin anew with the next one', async () => {
  vi.useFakeTimers({ now: 0 })
  const bridge = await open({}).then(() => fakeBridge({ extensionsControl: control as never }))
  await renderPage(<ExtensionNotices />)
  const post = async (seconds: number) => {
    await act(() => vi.advanceTimersByTimeAsync(seconds * 1000 - Date.now()))
    list = { ...list, extensions: [{ ...calc, logs: [entry(seconds, `в ${seconds}`, true)] }] }
    await act(async () => bridge.emit('onExtensionsChanged'))
  }
  const shown = () => screen.queryByRole('status')?.textContent
  await post(1)
  expect(shown()).toBe('Счётв 1')
  await post(5)
  await act(() => vi.advanceTimersByTimeAsync(5999))
  expect(shown()).toBe('Счётв 5')
  await act(() => vi.advanceTimersByTimeAsync(1))
  expect(shown()).toBeUndefined()
})
