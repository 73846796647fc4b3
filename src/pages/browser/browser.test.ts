// @vitest-environment happy-dom

import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { dropBrowserState, initBrowserStates, openUrlInPane } from '#pages/model/browser'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { BrowserPaneState } from '#shared/browser'
import type { Pane } from '#shared/window/state'
import { displayHost, readableLetters, splitUrl } from './address.ts'
import { browserItem } from './pane-menu.ts'
import { browserPart } from './part.ts'
import { revealScroll } from './tab-strip.tsx'

const terminal = pane('p', { title: 'Сборка' })
const workspaceWith = (...panes: Pane[]) =>
  useStore.setState({ workspaces: [workspace('w', [terminal, ...panes])], activeWorkspaceId: 'w' })
const shown = () => useStore.getState().workspaces[0]!
const browser = () => shown().panes.find(({ agent }) => agent === 'browser')

test('a browser pane holds the window, so that its web pages and downloads can be asked about', () => {
  onTestFinished(browserPart.watchers!.browserAtWork!())
  const objects = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))
  workspaceWith()
  expect(objects()).toBe(false)
  workspaceWith(pane('b', { agent: 'browser' }))
  expect(objects()).toBe(true)
})

test('an address opens a browser pane beside its terminal, which comes into view', () => {
  workspaceWith()
  useStore.setState({ screen: 'canvas' })
  expect(openUrlInPane('javascript:alert(1)', {})).toBe(false)
  openUrlInPane('ya.ru', { paneId: 'p' })
  expect(browser()).toMatchObject({
    title: 'Браузер · Сборка',
    browser: { scope: 'pane', boundPaneId: 'p', tabs: [{ url: 'https://ya.ru' }] },
  })
  expect(useStore.getState().screen).toBe('workspace')
})

test('an address from the main window opens in the window of its workspace', () => {
  const raiseWorkspace = vi.fn()
  fakeBridge({ raiseWorkspace })
  workspaceWith()
  useStore.setState({ poppedOut: ['w'] })
  onTestFinished(() => useStore.setState({ poppedOut: [] }))
  expect(openUrlInPane('ya.ru', { workspaceId: 'w' })).toBe(true)
  expect(browser()?.browser?.tabs).toEqual([{ url: 'https://ya.ru', own: true }])
  expect(raiseWorkspace).toHaveBeenCalledWith('w')
})

test('an open browser pane gets a new tab, or shows the address in its blank one', () => {
  const bridge = { browserOpenTab: vi.fn(), browserNavigate: vi.fn() }
  const tabs = [{ id: 't', url: 'https://home.ru' }]
  fakeBridge({
    ...bridge,
    onBrowserState(hear) {
      hear({ paneId: 'b', tabs, activeTabId: 't' } as BrowserPaneState)
      return () => {}
    },
  })
  initBrowserStates()
  useSettingsStore.setState(({ settings }) => ({ settings: { ...settings, browserHomepage: 'https://home.ru/' } }))
  workspaceWith(pane('b', { agent: 'browser' }))
  openUrlInPane('ya.ru', { paneId: 'p' })
  expect(bridge.browserNavigate).toHaveBeenCalledWith('b', 'https://ya.ru')
  openUrlInPane('ya.ru', { paneId: 'p', background: true })
  expect(bridge.browserOpenTab).toHaveBeenCalledWith('b', 'https://ya.ru', { background: true })

  dropBrowserState('b')
  bridge.browserOpenTab.mockClear()
  for (const url of ['ya.ru', 'ya.ru']) openUrlInPane(url, { background: true })
  openUrlInPane('go.dev', {})
  expect(browser()?.browser).toMatchObject({
    tabs: [{ url: 'https://ya.ru' }, { url: 'https://go.dev' }],
    activeIndex: 1,
  })
  openUrlInPane('ya.ru', {})
  expect(browser()?.browser).toMatchObject({ tabs: [{}, {}], activeIndex: 0 })
  openUrlInPane('file:///a.html', { background: true })
  expect(browser()?.browser).toMatchObject({ tabs: [{}, {}, { url: 'file:///a.html' }], activeIndex: 0 })
  // The pane may be running in another window.
  expect(bridge.browserOpenTab.mock.calls).toEqual([
    ['b', 'https://ya.ru', { background: true }],
    ['b', 'https://ya.ru', { background: true }],
    ['b', 'https://go.dev', { once: true }],
    ['b', 'https://ya.ru', { once: true }],
    ['b', 'file:///a.html', { background: true }],
  ])
})

test('the menu of a pane adds its browser once, and then leads to it', () => {
  workspaceWith()
  const item = () => browserItem(shown(), terminal)
  expect(item().label).toBe('Браузер рядом')
  item().run()
  expect(item().label).toBe('Открыть браузер панели')
})

test.each([
  ['https://www.ya.ru/', 'ya.ru', '', false],
  ['http://localhost:3000/a?b#c', 'localhost:3000', '/a?b#c', false],
  ['http://[::1]:80/', '[::1]', '', false],
  ['http://app.localhost/', 'app.localhost', '', false],
  ['http://a.b.localhost/', 'a.b.localhost', '', true],
  ['http://127.0.0.1.evil.ru/', '127.0.0.1.evil.ru', '', true],
  ['https://bank.ru@evil.ru/', 'evil.ru', '', false],
  ['https://www.тест.рф:8443/', 'тест.рф:8443', '', false],
  ['about:blank', 'about:blank', '', false],
  ['два слова', 'два слова', '', false],
])('%s is shown as %s', (url, origin, rest, insecure) => {
  expect(splitUrl(url)).toEqual({ origin, rest, insecure })
})

test.each([
  ['/%D0%81%D0%B6%20%2F.ipynb?q=%d1%8f%26', '/Ёж%20%2F.ipynb?q=я%26'],
  ['/%CF%F0%E8%E2%E5%F2%D0', '/%CF%F0%E8%E2%E5%F2%D0'],
  ['file:///%D1%8F/a%E2%80%AE.html', 'file:///я/a%E2%80%AE.html'],
])('the letters of %s are shown as %s', (url, shown) => expect(readableLetters(url)).toBe(shown))

test.each(['xn--e1aybc.com', 'xn--pple-43d.xn--p1ai', 'xn--e1ayb9.xn--p1ai', 'xn--e1a_.xn--p1ai'])(
  'the host %s stays encoded',
  (host) => expect(displayHost(host)).toBe(host),
)

test('the strip scrolls no further than the active tab needs', () => {
  expect([50, 150, 400].map((left) => revealScroll(100, 300, left, 60))).toEqual([50, 100, 160])
})
