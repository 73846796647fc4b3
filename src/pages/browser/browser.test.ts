// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { Pane } from '#shared/state'
import { isBlankTab, openUrlInPane } from './open-in-pane.ts'
import { browserItem } from './pane-menu.ts'

const terminal = pane('p', { title: 'Сборка' })
const workspaceWith = (...panes: Pane[]) =>
  useStore.setState({ workspaces: [workspace('w', [terminal, ...panes])], activeWorkspaceId: 'w' })
const shown = () => useStore.getState().workspaces[0]!
const browser = () => shown().panes.find(({ agent }) => agent === 'browser')
const closed = () => undefined

test('an address opens a browser pane beside its terminal', () => {
  workspaceWith()
  expect(openUrlInPane('javascript:alert(1)', { stateOf: closed })).toBe(false)
  openUrlInPane('ya.ru', { paneId: 'p', workspaceId: 'w', stateOf: closed })
  expect(browser()).toMatchObject({
    title: 'Браузер · Сборка',
    browser: { scope: 'pane', boundPaneId: 'p', tabs: [{ url: 'https://ya.ru' }] },
  })
})

test('an open browser pane gets a new tab, or shows the address in its blank one', () => {
  const bridge = { browserOpenTab: vi.fn(), browserCloseTab: vi.fn(), browserNavigate: vi.fn() }
  fakeBridge(bridge)
  useSettingsStore.setState(({ settings }) => ({ settings: { ...settings, browserHomepage: 'https://home.ru/' } }))
  workspaceWith(pane('b', { agent: 'browser' }))
  const stateOf = () => ({ tabs: [{ id: 't', url: 'https://home.ru' }], activeTabId: 't' })
  openUrlInPane('ya.ru', { paneId: 'p', stateOf })
  expect(bridge.browserNavigate).toHaveBeenCalledWith('b', 'https://ya.ru')
  openUrlInPane('ya.ru', { paneId: 'p', background: true, stateOf })
  expect(bridge.browserOpenTab).toHaveBeenCalledWith('b', 'https://ya.ru')
  expect(bridge.browserCloseTab).toHaveBeenCalledWith('b', 't')

  for (const url of ['ya.ru', 'ya.ru', 'go.dev']) openUrlInPane(url, { background: true, stateOf: closed })
  expect(browser()?.browser).toMatchObject({
    tabs: [{ url: 'https://ya.ru' }, { url: 'https://go.dev' }],
    activeIndex: 1,
  })
  expect([isBlankTab(''), isBlankTab('About:Blank'), isBlankTab('https://home.ru/x')]).toEqual([true, true, false])
})

test('the menu of a pane adds its browser once, and then leads to it', () => {
  workspaceWith()
  const item = () => browserItem(shown(), terminal)
  expect(item().label).toBe('Браузер рядом')
  item().run()
  expect(item().label).toBe('Открыть браузер панели')
})
