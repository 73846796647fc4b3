// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Yelto } from '#bridge'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { defaults } from '#shared/settings'
import type { Workspace } from '#shared/state'
import { MainApp } from './index.ts'

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })

const initial = useStore.getState()
const notes: Workspace = {
  id: 'w',
  name: 'Заметки',
  root: '/notes',
  panes: [],
  layout: null,
  createdAt: 1,
  updatedAt: 1,
}

type Listener = (value: unknown) => void
const listeners = new Map<string, Listener>()
const listen = (name: string) => (listener: Listener) => {
  listeners.set(name, listener)
  return () => listeners.delete(name)
}
const tell = (name: string, value: unknown) => act(async () => listeners.get(name)!(value))

const bridge = {
  loadState: vi.fn(async () => ({ version: 1, workspaces: [notes], activeWorkspaceId: 'w' })),
  settingsLoad: vi.fn(async () => defaults),
  retryStateSave: vi.fn(async () => {}),
  listPopouts: async () => [],
  onStateSaveResult: listen('save'),
  onStateChanged: listen('state'),
  onPopoutsChanged: listen('popouts'),
}
let root: Root

const text = () => document.querySelector('.page-body')?.textContent
const press = (label: string) =>
  act(async () => {
    const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === label)
    button!.click()
  })

beforeEach(() => {
  globalThis.yelto = bridge as unknown as Yelto
  useStore.setState(initial, true)
  useSettingsStore.setState({ loaded: false })
  document.body.innerHTML = '<div id="root"></div>'
  root = createRoot(document.getElementById('root')!)
})

afterEach(async () => {
  await act(async () => root.unmount())
  location.hash = ''
  vi.clearAllMocks()
})

test('a failed start says why, and the next try shows the last workspace', async () => {
  bridge.settingsLoad.mockRejectedValueOnce(new Error('Настройки заняты'))
  await act(async () => root.render(<MainApp />))
  expect(text()).toContain('Настройки заняты')
  expect(document.querySelector('.workspace-view')).toBeNull()
  await press('Повторить загрузку')
  expect(bridge.loadState).toHaveBeenCalledTimes(2)
  expect(document.querySelector('.workspace-view:not([hidden]) .launch h1')?.textContent).toBe(
    'Начать йелт-кодинг в notes',
  )
})

test('a workspace in a window of its own leaves its place to a note', async () => {
  await act(async () => root.render(<MainApp />))
  await tell('popouts', ['w'])
  expect(text()).toContain('«Заметки» открыт в отдельном окне')
  await tell('popouts', [])
  expect(document.querySelector('.workspace-view:not([hidden])')).not.toBeNull()
})

test('the window of one workspace needs no settings and tells when the workspace is gone', async () => {
  location.hash = 'popout=w'
  bridge.settingsLoad.mockRejectedValueOnce(new Error('Настройки заняты'))
  await act(async () => root.render(<MainApp />))
  expect(document.querySelector('.sidebar')).toBeNull()
  expect(document.querySelector('.workspace-view .launch h1')?.textContent).toBe('Начать йелт-кодинг в notes')
  await tell('state', { version: 1, workspaces: [] })
  expect(text()).toBe('Воркспейс закрытЭто окно можно закрыть.')
})

test('work that could not be saved is told until it is', async () => {
  await act(async () => root.render(<MainApp />))
  await tell('save', 'На диске нет места')
  expect(document.querySelector('[role=alert]')?.textContent).toContain('На диске нет места')
  await press('Повторить сохранение')
  expect(bridge.retryStateSave).toHaveBeenCalledOnce()
  await tell('save', null)
  expect(document.querySelector('[role=alert]')).toBeNull()
})
