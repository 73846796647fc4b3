// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { pushOccluder } from '#pages/kit/ui'
import { renderPage as draw } from '#pages/kit/ui/testing'
import { initBrowserStates } from '#pages/model/browser'
import { WorkspaceVisibility } from '#pages/model/panes'
import { pane } from '#pages/model/workspaces/testing'
import type { BrowserPaneState, BrowserPreview } from '#shared/browser'
import type { PaneBrowser } from '#shared/window/state'
import { BrowserPane } from './browser-pane.tsx'
import { browserCoveredByPane, clipBox } from './hole/measure.ts'

const TAB = { id: 't', url: 'https://ya.ru/', title: '', loading: false, canGoBack: false, canGoForward: false }
const main = {
  browserAttach: vi.fn(),
  browserBack: vi.fn(),
  browserDetach: vi.fn(),
  browserFocusPage: vi.fn(),
  browserNavigate: vi.fn(),
  browserOpenTab: vi.fn(),
  browserReload: vi.fn(),
  browserProfilesList: async () => ({ profiles: [], defaultId: '' }),
  browserSetVisible: vi.fn(),
  browserPreview: vi.fn<() => Promise<BrowserPreview | null>>(),
  browserResolveHuman: vi.fn(async () => true),
  browserTakeOver: vi.fn(async () => true),
  browserPickCancel: vi.fn(),
  browserPickClear: vi.fn(),
  setFullscreen: vi.fn(async (on: unknown) => on === true),
}
let bridge: FakeBridge

const view = (browser: Partial<PaneBrowser> = {}, id = 'b') => {
  const shown = pane(id, { agent: 'browser', browser: { scope: 'workspace', ...browser } })
  return <BrowserPane key={id} pane={shown} workspaceId="w" root="" active onFocus={() => {}} />
}
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
const tell = (state: Partial<BrowserPaneState> = {}) =>
  act(async () => {
    const plain = { paneId: 'b', owned: true, profileId: '', tabs: [TAB], activeTabId: 't', error: null }
    bridge.emit('onBrowserState', { ...plain, ...state })
  })
const visible = (id = 'b') => main.browserSetVisible.mock.calls.findLast(([paneId]) => paneId === id)?.[1]

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  bridge = fakeBridge(main)
  initBrowserStates()
})

afterEach(async () => {
  await draw(null)
  vi.useRealTimers()
})

test('an address leads no other tab away when the one over which it is typed has closed itself', async () => {
  await draw(view())
  await tell()
  const typeAddress = async (meanwhile: Partial<BrowserPaneState>) => {
    await act(async () => screen.getByRole('button', { name: /ya\.ru/ }).click())
    const field = screen.getByRole('textbox', { name: 'Адрес или поиск' })
    fireEvent.change(field, { target: { value: 'котики' } })
    await tell(meanwhile)
    fireEvent.keyDown(field, { key: 'Enter' })
    return [main.browserOpenTab.mock.calls.length, main.browserNavigate.mock.lastCall]
  }
  expect(await typeAddress({})).toEqual([0, ['b', 'котики']])
  expect(await typeAddress({ tabs: [{ ...TAB, id: 'other' }], activeTabId: 'other' })).toEqual([1, ['b', 'котики']])
})

test('only another profile attaches again, with the tabs of the first time', async () => {
  const tabs = [{ url: 'https://ya.ru/' }]
  await draw(view({ tabs }))
  await draw(view({ tabs: [] }))
  await draw(view({ tabs: [], profileId: 'work' }))
  expect(main.browserAttach.mock.calls).toEqual([
    ['b', { tabs, activeIndex: 0 }],
    ['b', { tabs, activeIndex: 0, profileId: 'work' }],
  ])
  expect(main.browserDetach).not.toHaveBeenCalled()
})

test('a menu waits 150 ms for a picture that does not come, and one that is gone by then hides nothing', async () => {
  main.browserPreview.mockReturnValue(new Promise(() => {}))
  await draw(view())
  await tell()
  let close = await act(async () => pushOccluder())
  await pass(149)
  expect(visible()).toBe(true)
  await pass(1)
  expect(visible()).toBe(false)
  await act(async () => close())
  expect(visible()).toBe(true)

  main.browserSetVisible.mockClear()
  close = await act(async () => pushOccluder())
  await act(async () => close())
  await pass(5000)
  expect(main.browserSetVisible.mock.calls).toEqual([['b', true]])
})

test('a picture that a busy machine brings late still fills the hole', async () => {
  const late = { tabId: 't', url: TAB.url, image: 'data:,late' }
  main.browserPreview.mockReturnValue(new Promise((resolve) => setTimeout(resolve, 5000, late)))
  await draw(view())
  await tell()
  const close = await act(async () => pushOccluder())
  await pass(5000)
  expect(document.querySelector('.browser-hole img')?.getAttribute('src')).toBe(late.image)
  await act(async () => close())
})

test('a covered page that goes elsewhere gets a new picture, and never shows the old one', async () => {
  const picture = () => document.querySelector('.browser-hole img')?.getAttribute('src')
  main.browserPreview.mockResolvedValue({ tabId: 't', url: TAB.url, image: 'data:,first' })
  await draw(view())
  await tell()
  const close = await act(async () => pushOccluder())
  expect(picture()).toBe('data:,first')
  main.browserPreview.mockResolvedValue({ tabId: 't', url: 'https://go.dev/', image: 'data:,second' })
  await tell({ tabs: [{ ...TAB, url: 'https://go.dev/' }] })
  expect(picture()).toBeUndefined()
  await pass(150)
  expect(picture()).toBe('data:,second')
  await act(async () => close())
  expect(picture()).toBeUndefined()
})

test('a pane that is also in a hidden workspace keeps its page on the main canvas, and its tabs afterwards', async () => {
  const both = (canvas: boolean) => (
    <>
      {canvas && view()}
      <WorkspaceVisibility value={!canvas}>{view()}</WorkspaceVisibility>
    </>
  )
  await draw(both(true))
  await tell()
  expect(visible()).toBe(true)
  await draw(both(false))
  expect([visible(), main.browserDetach.mock.calls]).toEqual([true, []])
})

test('a page that comes to a hidden workspace is not taken for one that the user sees', async () => {
  await draw(<WorkspaceVisibility value={false}>{view()}</WorkspaceVisibility>)
  // Whatever the window has said before it got the page counts for nothing.
  main.browserSetVisible.mockClear()
  await tell()
  expect(visible()).toBe(false)
})

test('in full screen the pages of other panes give way, unless the window refuses', async () => {
  await draw([view(), view({}, 'other')])
  await tell()
  await tell({ paneId: 'other' })
  const toggle = () => act(async () => bridge.emit('onBrowserFullscreenToggle', { paneId: 'b' }))
  await toggle()
  expect([visible(), visible('other')]).toEqual([true, false])
  await act(async () => bridge.emit('onWindowFullscreenChanged', false))
  expect([visible('other'), main.setFullscreen.mock.calls]).toEqual([true, [[true]]])

  main.setFullscreen.mockResolvedValueOnce(false)
  await toggle()
  expect(document.querySelector('.fullscreen')).toBeNull()
})

test('an agent that waits is counted down, and one that was sent away may return when his time is over', async () => {
  await draw(view())
  const tabs = [{ ...TAB, agent: { paneId: 'a', isolated: true as const } }]
  await tell({ tabs, agentBusy: true, humanRequest: { reason: 'код из письма', until: Date.now() + 2000, tabId: 't' } })
  const banner = () => screen.getByRole('alert').textContent
  expect(banner()).toMatch(/код из письма.*вход здесь останется только у него\.2 с/)
  await pass(2000)
  expect(banner()).toContain('время вышло')
  await act(async () => screen.getByText('Готово, продолжай').click())
  await act(async () => screen.getByText('Перехватить').click())
  expect([main.browserResolveHuman.mock.calls, main.browserTakeOver.mock.calls]).toEqual([[['b']], [['b']]])

  await tell({ agentBlockedUntil: Date.now() + 1500 })
  expect(screen.queryByRole('alert')).toBeNull()
  screen.getByText('Вы управляете · 2 с')
  await pass(1500)
  expect(screen.queryByText(/Вы управляете/)).toBeNull()
})

test('Escape ends the pointing wherever the keyboard is, and a chip forgets only its own element', async () => {
  const pick = (id: string) => ({ id, tag: 'a', role: 'link', name: id, text: '', selector: 'a' })
  await draw(view())
  await tell({ picking: true })
  const press = new KeyboardEvent('keydown', { key: 'Escape', cancelable: true })
  await act(async () => document.dispatchEvent(press))
  expect([press.defaultPrevented, main.browserPickCancel.mock.calls]).toEqual([true, [['b']]])
  await tell({ picks: [pick('p1'), pick('p2')] })
  await act(async () => screen.getByRole('button', { name: 'Забыть p1' }).click())
  await act(async () => screen.getByText('очистить').click())
  expect(main.browserPickClear.mock.calls).toEqual([['b', 'p1'], ['b']])
  await act(async () => screen.getByRole('button', { name: /^p2/ }).click())
  await pass(0)
  screen.getByText('Некуда вставить: в этом воркспейсе нет панели с агентом.')
  await pass(4000)
  expect(screen.queryByText(/^Некуда/)).toBeNull()
})

test('a hidden notice comes back only when it is set anew', async () => {
  const note = () => document.querySelector<HTMLElement>('.browser-note')
  await draw(view())
  await tell({ notice: 'Нельзя' })
  await act(async () => note()?.click())
  await tell({ notice: 'Нельзя' })
  expect(note()).toBeNull()
  await tell()
  await tell({ notice: 'Нельзя' })
  expect(note()?.textContent).toBe('Нельзя')
})

test.each([
  [-105, 'ERR_NAME_NOT_RESOLVED', 'Сервера с таким именем нет.ERR_NAME_NOT_RESOLVED'],
  [-2, 'ERR_CONTENT_DECODING_FAILED', 'ERR_CONTENT_DECODING_FAILED'],
  [-2, '', 'Ошибка -2'],
  [
    -118,
    'TIMED_OUT',
    'Сервер не ответил вовремя. Если сайт работает без https, наберите адрес с http:// в начале.TIMED_OUT',
  ],
])('the failure %i is told in words where there are some', async (code, description, told) => {
  await draw(view())
  await tell({ error: { code, description, url: 'https://a.ru/' } })
  await pass(0)
  expect(screen.getByRole('alert').textContent).toContain(`Страница не открылась${told}https://a.ru/`)
})

test('while a page has not opened, the pane hears its keys, and then the page has them again', async () => {
  await draw(view())
  await tell()
  await tell({ error: { code: -102, description: '', url: TAB.url } })
  expect(document.activeElement?.className).toBe('browser-plaque')
  const press = (init: KeyboardEventInit) =>
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { ...init, bubbles: true }))
  press({ key: 'F5' })
  press({ key: 'ArrowLeft', altKey: true })
  expect([main.browserReload.mock.calls, main.browserBack.mock.calls]).toEqual([[['b']], [['b']]])
  main.browserFocusPage.mockClear()
  await tell()
  await pass(10)
  expect(main.browserFocusPage).toHaveBeenCalledWith('b')
})

test('a clip cuts only in its own direction, and leaves an empty box of what is scrolled away', () => {
  const hole = new DOMRect(0, 0, 100, 100)
  const list = (top: number) => [{ box: new DOMRect(10, top, 20, 50), x: false, y: true }]
  expect(clipBox(hole, list(20))).toEqual({ left: 0, top: 20, right: 100, bottom: 70 })
  expect(clipBox(hole, list(200))).toEqual({ left: 0, top: 200, right: 0, bottom: 200 })
})

test.each([
  ['later', 'z-index:2', 50, true],
  ['earlier', 'z-index:2', 50, false],
  ['earlier', 'z-index:3', 50, true],
  ['later', 'z-index:1', 50, false],
  ['later', 'z-index:3;visibility:hidden', 50, false],
  ['later', 'z-index:3', 100, false],
])('a window that comes %s with %s at %i covers the hole: %s', (order, style, left, covers) => {
  const canvas = document.body.appendChild(document.createElement('div'))
  const windows = [
    '<p class="pane-window" style="z-index:2"><i></i></p>',
    `<b class="pane-window" style="${style}"></b>`,
  ]
  canvas.innerHTML = (order === 'later' ? windows : windows.reverse()).join('')
  const hole = canvas.querySelector('i')!
  hole.getBoundingClientRect = () => new DOMRect(0, 0, 100, 100)
  canvas.querySelector('b')!.getBoundingClientRect = () => new DOMRect(left, 0, 100, 100)
  expect(browserCoveredByPane(hole)).toBe(covers)
})

test('a tab for which there is no room begins no address', async () => {
  await draw(view())
  for (const [count, fields] of [
    [16, 0],
    [2, 1],
  ] as const) {
    await tell({ tabs: Array.from({ length: count }, (_, at) => ({ ...TAB, id: `t${at}` })), activeTabId: 't0' })
    await act(async () => screen.getByRole('button', { name: 'Новая вкладка' }).click())
    expect(screen.queryAllByRole('textbox', { name: 'Адрес или поиск' })).toHaveLength(fields)
  }
})
