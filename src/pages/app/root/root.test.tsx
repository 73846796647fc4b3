// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { endTyping, isWriting } from '#pages/kit/keyboard'
import { renderPage } from '#pages/kit/ui/testing'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { pane } from '#pages/model/workspaces/testing'
import { defaults } from '#shared/programs/settings'
import type { Workspace } from '#shared/window/state'
import { MainApp } from './main-app.tsx'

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

let main: FakeBridge
const tell: FakeBridge['emit'] = (...event) => act(() => main.emit(...event))

const bridge = {
  loadState: vi.fn(async () => ({ version: 1 as const, workspaces: [notes], activeWorkspaceId: 'w' })),
  settingsLoad: vi.fn(async () => ({ ...defaults, onboarded: true, startOnDashboard: false })),
  retryStateSave: vi.fn(async () => {}),
  listPopouts: async () => [],
  chatsList: async () => [],
}

const text = () => document.querySelector('.page-body')?.textContent
const press = (label: string) =>
  act(async () => {
    const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === label)
    button!.click()
  })

beforeEach(() => {
  main = fakeBridge(bridge)
  useStore.setState(initial, true)
  useSettingsStore.setState({ loaded: false })
})

afterEach(() => {
  location.hash = ''
  vi.clearAllMocks()
})

test('a failed start says why, and the next try shows the last workspace', async () => {
  bridge.settingsLoad.mockRejectedValueOnce(new Error('Настройки заняты'))
  await renderPage(<MainApp />)
  expect(text()).toContain('Настройки заняты')
  expect(document.querySelector('.workspace-view')).toBeNull()
  await press('Повторить загрузку')
  expect(bridge.loadState).toHaveBeenCalledTimes(2)
  expect(document.querySelector('.workspace-view:not([hidden]) .launch h1')?.textContent).toBe(
    'Начать йелт-кодинг в notes',
  )
})

test('a workspace in a window of its own leaves its place to a note', async () => {
  await renderPage(<MainApp />)
  tell('onPopoutsChanged', ['w'])
  expect(text()).toContain('«Заметки» открыт в отдельном окне')
  await act(async () => useChromeStore.getState().setWsModal('background'))
  expect(document.querySelector('[role=dialog]')?.textContent).toContain('«Заметки»')
  tell('onPopoutsChanged', [])
  expect(document.querySelector('.workspace-view:not([hidden])')).not.toBeNull()
  expect(document.querySelector('[role=dialog]')).toBeNull()
})

test('the window of one workspace needs no settings and tells when the workspace is gone', async () => {
  location.hash = 'popout=w'
  bridge.settingsLoad.mockRejectedValueOnce(new Error('Настройки заняты'))
  await renderPage(<MainApp />)
  expect(document.querySelector('.sidebar')).toBeNull()
  expect(document.querySelector('.workspace-view .launch h1')?.textContent).toBe('Начать йелт-кодинг в notes')
  tell('onStateChanged', { version: 1, workspaces: [] }, 1)
  expect(text()).toBe('Воркспейс закрытЭто окно можно закрыть.')
})

test('the window of one workspace follows no call that is for another', async () => {
  const notifyActivate = vi.fn()
  main = fakeBridge({ ...bridge, notifyActivate })
  bridge.loadState.mockResolvedValueOnce({
    version: 1,
    workspaces: [notes, { ...notes, id: 'other', panes: [pane('p')] }],
    activeWorkspaceId: 'w',
  })
  location.hash = 'popout=w'
  await renderPage(<MainApp />)
  tell('onNotifyGoto', 'p')
  tell('onNotifyGoto', 'other')
  tell('onBrowserHumanRequest', { paneId: 'p', reason: 'Войдите' })
  tell('onNotifyGotoTarget', { kind: 'chat', id: 'c' })
  // An answer would come back to this window, and so on without an end.
  expect(notifyActivate).not.toHaveBeenCalled()
  expect(useStore.getState().workspaces[1]?.activePaneId).toBeUndefined()
})

test('the window with a pane whose agent needs help comes forward, unless the user types', async () => {
  const comeForward = vi.fn()
  main = fakeBridge({ ...bridge, comeForward })
  bridge.loadState.mockResolvedValueOnce({
    version: 1,
    workspaces: [{ ...notes, panes: [pane('p'), pane('q')] }],
    activeWorkspaceId: 'w',
  })
  await renderPage(<MainApp />)
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
  tell('onBrowserHumanRequest', { paneId: 'p', reason: 'Войдите' })
  expect(comeForward).not.toHaveBeenCalled()
  endTyping()
  tell('onBrowserHumanRequest', { paneId: 'p', reason: 'Войдите' })
  expect([comeForward.mock.calls.length, useStore.getState().workspaces[0]?.activePaneId]).toEqual([1, 'p'])
})

test('who comes back by a notice sees the place that he chose, and not what else has happened', async () => {
  await renderPage(<MainApp />)
  const greeted = () => useChromeStore.getState().returnInfo !== null
  const returned = { since: 1, awayMs: 600_000 }
  tell('onWindowReturned', returned)
  expect(greeted()).toBe(true)
  tell('onNotifyGoto', 'w')
  expect(greeted()).toBe(false)
  tell('onWindowReturned', returned)
  expect(greeted()).toBe(false)
})

test('what a notice opens has the keyboard at once, also from a user who has just written', async () => {
  await renderPage(<MainApp />)
  const field = document.body.appendChild(document.createElement('textarea'))
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))
  expect(isWriting()).toBe(true)
  tell('onNotifyGoto', 'w')
  expect(isWriting()).toBe(false)
  field.remove()
})

test('the window objects to its end while the main process has something at work', async () => {
  await renderPage(<MainApp />)
  const objects = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))
  for (const on of [true, false]) {
    tell('onAtWork', on)
    expect(objects()).toBe(on)
  }
})

test('work that could not be saved is told until it is', async () => {
  await renderPage(<MainApp />)
  tell('onStateSaveResult', 'На диске нет места')
  expect(document.querySelector('[role=alert]')?.textContent).toContain('На диске нет места')
  await press('Повторить сохранение')
  expect(bridge.retryStateSave).toHaveBeenCalledOnce()
  tell('onStateSaveResult', null)
  expect(document.querySelector('[role=alert]')).toBeNull()
})
