import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryKeychain, type MemoryWindow, type WindowOpenRequest } from '#desktop'
import { createSettingsInForce, loopbackPorts, openOnLoopback } from '#main/base/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { REFUSED } from './file-pages.ts'
import { AUTOFILL_WORLD } from './logins/autofill.ts'
import { loadProfiles } from './profiles.ts'
import { startBrowser } from './start.ts'
import { createTestBrowser, type FakeView } from './testing.ts'

const MINUTE = 60_000
const NEVER = new AbortController().signal
const sites = (count: number) => Array.from({ length: count }, (_, place) => `https://${place}.example/`)

let folder: string
let browser: Awaited<ReturnType<typeof createTestBrowser>>
let downloadsAllowed: boolean

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'browser-'))
  downloadsAllowed = true
  const hotkeysOf = () => ({ combos: new Set(['Ctrl+Alt+K', 'Ctrl+K']), ptt: 'Ctrl+Alt+Space' })
  browser = await createTestBrowser(folder, { hotkeysOf, downloadsAllowed: () => downloadsAllowed })
  vi.useFakeTimers()
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

const lastView = () => browser.views.at(-1)!
const liveUrls = () => browser.views.filter(({ state }) => !state.closed).map(({ state }) => state.url)

test('a restored pane loads one page; the last window that attaches it shows that page, and alone steers it', () => {
  const first = browser.show('p', ...sites(16))
  const second = browser.show('p')
  browser.manager.setVisible(first.window.page, first.pane, false)
  vi.advanceTimersByTime(1000)
  expect(browser.views.map(({ state }) => state)).toMatchObject([
    { url: sites(1)[0], windowId: second.window.id, visible: true },
  ])
  expect([first.sent('browser:state'), second.sent('browser:state')]).toMatchObject([
    [{ owned: false }],
    [{ owned: true }],
  ])
  expect([first.sent('browser:persist').length, second.sent('browser:persist').length]).toEqual([0, 1])

  second.window.minimize()
  expect(lastView().state.visible).toBe(false)
  second.window.destroy()
  expect(lastView().state).toMatchObject({ windowId: 0, closed: false })
})

test('a title that counts the seconds is not saved with each of them', () => {
  const { sent } = browser.show('p', ...sites(1))
  lastView().emit('loadStop')
  for (let second = 0; second < 60; second++) {
    lastView().emit('title', `${second} с`)
    vi.advanceTimersByTime(1000)
  }
  expect(sent('browser:persist')).toHaveLength(3)
  expect(sent('browser:persist').at(-1)).toMatchObject({ tabs: [{ title: '2 с' }] })
})

test('a page that loads anew is told the tabs again: the last one may not have heard of them', () => {
  const { window, sent } = browser.show('p', ...sites(1))
  vi.advanceTimersByTime(1000)
  window.page.emit('navigated', { sameDocument: false })
  browser.manager.attach(window.page, 'p', { tabs: [], activeIndex: 0 })
  vi.advanceTimersByTime(1000)
  const tabs = [{ url: sites(1)[0] }]
  expect(sent('browser:persist')).toMatchObject([{ tabs }, { tabs }])
})

test('an address whose page never finishes loading is saved, at the end at once', () => {
  const { pane, sent } = browser.show('p', ...sites(1))
  lastView().emit('navigated', { sameDocument: false })
  vi.runOnlyPendingTimers()
  expect(sent('browser:persist')).toMatchObject([{ tabs: [{ url: sites(1)[0] }] }])

  browser.manager.commands.navigate(pane, 'https://next.example/')
  const keep = vi.fn()
  browser.manager.persistNow(keep)
  vi.runOnlyPendingTimers()
  expect(sent('browser:persist').slice(1)).toMatchObject([{ tabs: [{ url: 'https://next.example/' }] }])
  expect(keep).not.toHaveBeenCalled()
})

test('a pane that is closed in the next moment is saved as it was', () => {
  const { pane, sent } = browser.show('p', ...sites(1))
  vi.advanceTimersByTime(1000)
  browser.manager.tabs.openTab(pane, 'https://next.example/')
  browser.manager.closePane(pane)
  expect(sent('browser:persist').at(-1)).toMatchObject({ tabs: [{}, { url: 'https://next.example/' }], activeIndex: 1 })
})

test('tabs whose window has closed before it could save them are kept by the application itself', () => {
  const { pane, window } = browser.show('p', ...sites(1))
  browser.manager.tabs.openTab(pane, 'https://next.example/')
  window.destroy()
  const keep = vi.fn()
  browser.manager.persistNow(keep)
  const tabs = [{ url: sites(1)[0] }, { url: 'https://next.example/', own: true }]
  expect(keep.mock.calls).toEqual([[{ paneId: 'p', tabs, activeIndex: 1 }]])
})

test('a path that begins in the home folder is typed as in a shell', () => {
  vi.stubEnv('HOME', '/home/anna')
  const { pane } = browser.show('p', ...sites(1))
  browser.manager.commands.navigate(pane, ' ~/site/index.html')
  vi.unstubAllEnvs()
  expect(pane.tabs[0]?.url).toBe('file:///home/anna/site/index.html')
})

test.each([
  { name: 'is a whole picture', url: `data:image/png;base64,${'A'.repeat(200_000)}` },
  { name: 'ends with the page that made it', url: 'blob:https://shop.example/1-2' },
])('a tab whose address $name is not saved', ({ url }) => {
  const { pane, sent } = browser.show('p', ...sites(1))
  browser.manager.tabs.openTab(pane, url)
  vi.runOnlyPendingTimers()
  expect(sent('browser:persist')).toEqual([{ paneId: 'p', tabs: [{ url: sites(1)[0] }], activeIndex: 0 }])
})

test('closing goes to the neighbour, the last tab gives way to the home page, and the caps hold', () => {
  const { pane } = browser.show('p', ...sites(2))
  const { tabs } = browser.manager
  tabs.closeTab(pane, pane.activeTabId)
  expect(liveUrls()).toEqual(['https://1.example/'])
  tabs.closeTab(pane, pane.activeTabId)
  expect([liveUrls(), pane.closed.length]).toEqual([['https://home.example/'], 2])

  for (const url of sites(16)) tabs.openTab(pane, url)
  expect([pane.tabs.length, pane.notice]).toEqual([16, 'Больше 16 вкладок на панель не открываем — закройте лишние.'])
  const other = browser.show('q').pane
  for (const url of sites(13)) tabs.openTab(other, url)
  expect([liveUrls().length, other.tabs.length, pane.tabs[0]?.view]).toEqual([28, 14, undefined])
  // A page that the human has used may object, and there is no time to ask it. What an agent has filled in goes before.
  const [used, filled, unused] = browser.views.filter(({ state }) => !state.closed)
  used!.human('gesture', false)
  const tab = pane.tabs.find(({ view }) => view === filled)!
  browser.manager.agents.drivers.driverOf({ pane, tab }).hasFilledIn = true
  const areClosed = () => [used, filled, unused].map((view) => view?.isClosed())
  tabs.openTab(other, 'https://next.example/')
  expect(areClosed()).toEqual([false, false, true])
  for (const view of browser.views) if (view !== filled) view.human('gesture', false)
  tabs.openTab(other, 'https://last.example/')
  expect(areClosed()).toEqual([false, true, true])
})

test('an idle tab loses its page, but not one that is seen or heard', async () => {
  const { pane } = browser.show('p', 'https://idle.example/')
  browser.manager.tabs.openTab(pane, 'https://radio.example/')
  lastView().state.audible = true
  browser.manager.tabs.openTab(pane, 'https://seen.example/')
  await vi.advanceTimersByTimeAsync(9 * MINUTE)
  expect(liveUrls()).toHaveLength(3)
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(liveUrls()).toEqual(['https://radio.example/', 'https://seen.example/'])
  browser.manager.tabs.cycleTab(pane, 1)
  expect(lastView().state.url).toBe('https://idle.example/')
})

test('an agent goes on with its page after the computer has slept', async () => {
  const { pane } = browser.show('p', 'https://form.example/')
  const { agents, tabs } = browser.manager
  agents.owners.tabForAgent(pane, { paneId: 'anna' })
  tabs.openTab(pane, 'https://seen.example/')
  await vi.advanceTimersByTimeAsync(MINUTE)
  vi.setSystemTime(Date.now() + 8 * 60 * MINUTE)
  await vi.advanceTimersByTimeAsync(9 * MINUTE)
  expect(liveUrls()).toEqual(['https://form.example/', 'https://seen.example/'])
  await vi.advanceTimersByTimeAsync(3 * MINUTE)
  expect(liveUrls()).toEqual(['https://seen.example/'])
})

test('what the human has written or drawn in a page is not lost while he looks at others', async () => {
  const { pane } = browser.show('p', 'https://form.example/')
  const form = lastView()
  form.human('gesture', true)
  browser.manager.tabs.openTab(pane, 'https://drawing.example/')
  const drawing = lastView()
  drawing.human('gesture', false)
  drawing.asksToStay.mockResolvedValue(true)
  browser.manager.tabs.openTab(pane, 'https://seen.example/')
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  expect(liveUrls()).toHaveLength(3)
  drawing.asksToStay.mockResolvedValue(false)
  form.emit('navigated', { sameDocument: true })
  form.emit('navigated', { sameDocument: false })
  await vi.advanceTimersByTimeAsync(10 * MINUTE)
  expect(liveUrls()).toEqual(['https://seen.example/'])
})

test('nor is what he has chosen there, and a page that comes back gets what its site kept for the tab', async () => {
  const { pane } = browser.show('p', 'https://survey.example/')
  const survey = lastView()
  survey.human('gesture', false)
  let isChosen = true
  survey.mainFrame.mockReturnValue({
    isMain: true,
    origin: 'https://survey.example',
    evaluate: async (script: string) => (script.includes('sessionStorage') ? '{"login":"anna"}' : isChosen),
  })
  browser.manager.tabs.openTab(pane, 'https://seen.example/')
  await vi.advanceTimersByTimeAsync(30 * MINUTE)
  expect(survey.isClosed()).toBe(false)
  // Some pages draw a sheet over themselves once they are told that they are being left.
  expect(survey.asksToStay).not.toHaveBeenCalled()
  isChosen = false
  await vi.advanceTimersByTimeAsync(12 * MINUTE)
  expect(survey.isClosed()).toBe(true)
  browser.manager.tabs.cycleTab(pane, 1)
  expect(lastView().state.url).toBe('https://survey.example/')
  expect(lastView().runFirst).toHaveBeenCalledWith(expect.stringContaining('anna'))
})

test('what the human has chosen in a form of another site stays with the page that shows it', async () => {
  const { pane } = browser.show('p', 'https://jobs.example/')
  const jobs = lastView()
  jobs.human('gesture', false)
  const frameThat = (isMain: boolean, isFilled: boolean) => ({ isMain, origin: '', evaluate: async () => isFilled })
  jobs.mainFrame.mockReturnValue(frameThat(true, false))
  jobs.innerFrames.mockReturnValue([frameThat(false, false), frameThat(false, true)])
  browser.manager.tabs.openTab(pane, 'https://seen.example/')
  await vi.advanceTimersByTimeAsync(30 * MINUTE)
  expect(jobs.isClosed()).toBe(false)
  jobs.innerFrames.mockReturnValue([])
  await vi.advanceTimersByTimeAsync(12 * MINUTE)
  expect(jobs.isClosed()).toBe(true)
})

test('a page that its address does not bring back stays while there is room', async () => {
  const { pane } = browser.show('p', 'https://shop.example/order')
  lastView().isPosted.mockReturnValue(true)
  const report = 'blob:https://shop.example/1-2'
  for (const url of [report, 'https://idle.example/', 'https://seen.example/']) browser.manager.tabs.openTab(pane, url)
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  expect(liveUrls()).toEqual(['https://shop.example/order', report, 'https://seen.example/'])
})

test('the answer to a form is loaded again only after a yes, and the human is asked once', async () => {
  const { pane } = browser.show('p', 'https://shop.example/order')
  const view = lastView()
  view.isPosted.mockReturnValue(true)
  const { dialogs } = browser.desktop
  for (const [answer, times] of [
    ['Отмена', 0],
    ['Отправить', 1],
  ] as const) {
    dialogs.answer.button = ({ buttons }) => buttons.indexOf(answer)
    for (const ignoreCache of [false, true]) browser.manager.commands.reload(pane, ignoreCache)
    await vi.advanceTimersByTimeAsync(0)
    expect(view.reload).toHaveBeenCalledTimes(times)
  }
  expect(dialogs.boxes).toHaveLength(2)
})

test('a page that the human has used may ask him before he closes it, and is shown for that', async () => {
  const { pane } = browser.show('p', 'https://form.example/')
  const { tabs } = browser.manager
  const [his, form] = [pane.activeTabId, lastView()]
  form.human('gesture', false)
  form.asksToStay.mockResolvedValue(true)
  tabs.openTab(pane, 'https://draft.example/')
  lastView().human('gesture', true)
  const seen = pane.activeTabId
  const { dialogs } = browser.desktop
  let answer = 'Остаться'
  dialogs.answer.button = ({ buttons }) => buttons.indexOf(answer)
  // Pressed twice, it asks once, and the answer holds.
  await Promise.all([tabs.leaveTab(pane, his), tabs.leaveTab(pane, his)])
  vi.advanceTimersByTime(MINUTE)
  expect([dialogs.boxes.length, pane.activeTabId, liveUrls().length]).toEqual([1, his, 2])

  // One that has nothing to ask stays too, until he has left them all.
  tabs.activateTab(pane, seen)
  expect([await tabs.mayLeavePages(pane.owner!), liveUrls().length]).toEqual([false, 2])
  tabs.activateTab(pane, seen)
  answer = 'Покинуть'
  expect([await tabs.mayLeavePages(pane.owner!, [pane]), liveUrls().length]).toEqual([true, 2])
  await tabs.leaveTab(pane, his)
  expect([liveUrls(), pane.activeTabId]).toEqual([['https://draft.example/'], seen])
})

test('an agent that closes a page leaves it to the human what he has written there and not sent', async () => {
  const { pane } = browser.show('p', 'https://issue.example/')
  const issue = lastView()
  issue.human('gesture', true)
  const { dialogs } = browser.desktop
  dialogs.answer.button = ({ buttons }) => buttons.indexOf('Остаться')
  const mayLeave = (byAgent: boolean) => browser.manager.tabs.mayLeavePages(pane.owner!, [pane], byAgent)
  expect([await mayLeave(false), dialogs.boxes]).toEqual([true, []])
  // He may be typing elsewhere, and his Enter answers nothing.
  expect([await mayLeave(true), dialogs.boxes]).toMatchObject([false, [{ careful: true }]])
  issue.mainFrame.mockReturnValue({ evaluate: async () => false })
  expect([await mayLeave(true), dialogs.boxes.length]).toEqual([true, 1])
})

test('what he has written in a window of the page is not lost with the tab', async () => {
  const { pane } = browser.show('p', 'https://mail.example/')
  const mail = lastView()
  mail.human('gesture', false)
  opens(mail, 'https://mail.example/letter', 'new-window')
  const letter = lastView()
  letter.asksToStay.mockResolvedValue(true)
  letter.human('gesture', true)
  browser.desktop.dialogs.answer.button = ({ buttons }) => buttons.indexOf('Остаться')
  await browser.manager.tabs.leaveTab(pane, pane.activeTabId)
  expect([mail, letter].map((view) => view.isClosed())).toEqual([false, false])
})

test('a pane that is closed while its page asks gets no other page', async () => {
  const { pane } = browser.show('p', 'https://form.example/')
  lastView().human('gesture', false)
  lastView().asksToStay.mockResolvedValue(true)
  browser.desktop.dialogs.answer.button = ({ buttons }) => {
    browser.manager.closePane(pane)
    return buttons.indexOf('Остаться')
  }
  await browser.manager.tabs.leaveTab(pane, pane.activeTabId)
  expect(liveUrls()).toEqual([])
})

test.each([
  ['Node.js', 'https://node.js/', -105, 'https://search.example/?q=Node.js'],
  ['слово.нет', new URL('https://слово.нет').href, -105, expect.stringContaining('search.example')],
  ['node.js', 'https://node.js/', -102, undefined],
  ['https://node.js', 'https://node.js/', -105, undefined],
])('typed %s, failed at %s with %d: searched as %s', (typed, url, code, search) => {
  const { pane } = browser.show('p')
  browser.manager.commands.navigate(pane, typed)
  lastView().emit('loadFailed', { code, description: '', url })
  expect([lastView().load.mock.calls[2]?.[0], pane.tabs[0]?.error?.code]).toEqual([search, search ? undefined : code])
})

test('a page that was lost with its browser comes back, but not for ever', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  for (let loss = 0; loss < 4; loss++) lastView().end('lost')
  expect([browser.views.length, liveUrls(), pane.tabs[0]?.error?.code]).toEqual([4, [], -1])
  browser.manager.commands.reload(pane, false)
  expect([liveUrls(), pane.tabs[0]?.error]).toEqual([['https://a.example/'], undefined])
})

function opens(view: FakeView, url: string, disposition: WindowOpenRequest['disposition'] = 'background-tab') {
  const accept = vi.fn((handlers) => browser.makeView('adopted', handlers))
  view.handlers.windowOpen({ url, disposition, accept })
  return accept.mock.calls.length === 1
}

test('a page opens in a tab what it has made itself, such as an invoice, and nothing of the computer', () => {
  const { pane } = browser.show('p', 'https://shop.example/')
  const shop = lastView()
  shop.human('gesture', false)
  const invoice = 'blob:https://shop.example/1-2'
  expect([invoice, 'file:///etc/passwd'].map((url) => opens(shop, url, 'foreground-tab'))).toEqual([true, false])
  expect(pane.tabs.map(({ url }) => url)).toEqual(['https://shop.example/', invoice])
})

test('what a tab with cookies of its own opens has the same ones, also when its agent has gone', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const { agents, tabs } = browser.manager
  const tabId = agents.owners.tabForAgent(pane, { paneId: 'anna', isolated: true })
  tabs.activateTab(pane, tabId)
  agents.owners.releaseAgentTabs('anna')
  const own = pane.tabs.find(({ id }) => id === tabId)
  lastView().human('gesture', false)
  expect(opens(lastView(), 'https://b.example/')).toBe(true)
  expect([own?.agent, own?.profileId, pane.tabs.at(-1)?.profileId]).toEqual([undefined, 'iso-anna', 'iso-anna'])
})

test('a page fills the screen only while it has the keyboard', () => {
  const { sent } = browser.show('p', 'https://a.example/')
  const view = lastView()
  view.emit('fullscreen', true)
  expect([view.exitFullscreen.mock.calls.length, sent('browser:fullscreenToggle').length]).toEqual([1, 0])
  view.human('focus')
  view.emit('fullscreen', true)
  expect(sent('browser:fullscreenToggle')).toEqual([{ paneId: 'p', on: true }])
})

test('a page opens windows only after a gesture, six in ten seconds, and three pop-ups that end with it', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const view = lastView()
  expect(opens(view, 'https://b.example/')).toBe(false)
  view.human('gesture', false)
  expect(sites(7).filter((url) => opens(view, url))).toHaveLength(6)
  expect([pane.tabs.length, lastView().load.mock.calls]).toEqual([7, []])
  vi.advanceTimersByTime(11_000)
  expect(opens(view, 'https://b.example/')).toBe(false)
  view.human('gesture', false)
  expect(opens(view, 'file:///etc/passwd')).toBe(false)
  expect(sites(4).filter((url) => opens(view, url, 'new-window'))).toHaveLength(3)
  const popup = lastView()
  expect(opens(popup, 'https://c.example/')).toBe(false)
  browser.manager.tabs.closeTab(pane, pane.activeTabId)
  expect(popup.state.closed).toBe(true)
})

test('a page that nobody asked for takes the place of an empty one, but not of one that the human uses', async () => {
  const { pane } = browser.show('p', 'https://home.example')
  const { offerPage } = browser.manager.tabs
  const shown = () => pane.tabs.map(({ id, url }) => (id === pane.activeTabId ? `> ${url}` : url))
  await offerPage(pane, 'file:///a.html')
  expect(shown()).toEqual(['> file:///a.html'])
  lastView().human('gesture', false)
  vi.advanceTimersByTime(MINUTE)
  await offerPage(pane, 'file:///b.html')
  expect(shown()).toEqual(['> file:///a.html', 'file:///b.html'])
  expect(lastView().state).toMatchObject({ url: 'file:///b.html', windowId: 0 })

  browser.manager.tabs.openTab(pane)
  pane.barsInUse = true
  await offerPage(pane, 'file:///c.html')
  expect(shown().slice(2)).toEqual(['> https://home.example/', 'file:///c.html'])

  browser.manager.tabs.openTab(pane, 'file:///b.html', { once: true })
  expect(shown()[1]).toBe('> file:///b.html')

  // A link in a terminal has led him there, and he only reads.
  pane.barsInUse = false
  await offerPage(pane, 'file:///d.html')
  browser.manager.tabs.openTab(pane, 'https://read.example/')
  await offerPage(pane, 'file:///e.html')
  expect(shown().slice(-3)).toEqual(['file:///d.html', '> https://read.example/', 'file:///e.html'])
})

test('pages that nobody asked for leave room for those of the human, and none goes that he uses', async () => {
  const page = (name: number) => `file:///${name}.html`
  const { pane } = browser.show('p', 'https://a.example/')
  const { offerPage, openTab } = browser.manager.tabs
  const urls = () => pane.tabs.map(({ url }) => url)
  await offerPage(pane, page(0))
  lastView().human('gesture', false)
  for (let name = 1; name <= 20; name++) await offerPage(pane, page(name))
  const last = (count: number) => Array.from({ length: count }, (_, at) => page(21 - count + at))
  expect(urls()).toEqual(['https://a.example/', page(0), ...last(8)])
  for (const url of sites(6)) openTab(pane, url)
  await offerPage(pane, page(21))
  expect([urls().length, urls().at(-1), urls().includes(page(13)), pane.notice]).toEqual([
    16,
    page(21),
    false,
    undefined,
  ])
})

test('a link that the human has opened in a closed pane is there, however many pages agents have named', () => {
  const named = Array.from({ length: 20 }, (_, at) => `file:///${at}.html`)
  const saved = ['https://a.example/', ...named, 'https://link.example/'].map((url) => ({ url }))
  const { pane } = browser.show('p', 'https://a.example/')
  browser.manager.tabs.restoreTabs(pane, saved, saved.length - 1)
  expect(pane.tabs.map(({ url }) => url)).toEqual(['https://a.example/', ...named.slice(-14), 'https://link.example/'])
  expect(pane.activeTabId).toBe(pane.tabs.at(-1)?.id)
})

test('a page that is offered again is loaded anew, unless the human has written in it', async () => {
  const { pane } = browser.show('p', 'file:///a.html')
  const offered = async () => {
    await browser.manager.tabs.offerPage(pane, 'file:///a.html')
    return [pane.tabs.length, lastView().reload.mock.calls.length]
  }
  expect(await offered()).toEqual([1, 1])
  lastView().human('gesture', true)
  expect(await offered()).toEqual([1, 1])
})

test('who writes into a page keeps it and the keyboard, whatever it opens', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const view = lastView()
  const inFront = () => [pane.attached === view, (browser.desktop.windows.list().at(-1) as MemoryWindow).options]
  view.human('gesture', false)
  view.human('gesture', true)
  expect(opens(view, 'https://b.example/', 'foreground-tab')).toBe(true)
  expect(opens(view, 'https://c.example/', 'new-window')).toBe(true)
  expect(inFront()).toEqual([true, expect.objectContaining({ inactive: true })])
  view.human('gesture', false)
  expect(opens(view, 'https://c.example/', 'new-window')).toBe(true)
  expect(opens(view, 'https://b.example/', 'foreground-tab')).toBe(true)
  expect(inFront()).toEqual([false, expect.objectContaining({ inactive: false })])
})

test('a key belongs to the application, the pane or the page', async () => {
  const { pane, sent } = browser.show('p', 'https://a.example/')
  function isWithheld(code: string, more = {}) {
    const withhold = vi.fn()
    const key = {
      type: 'down',
      key: 'ы',
      code,
      ctrl: true,
      alt: false,
      shift: false,
      meta: false,
      repeat: false,
      ...more,
    } as const
    ;(pane.attached as FakeView).human('key', key, withhold)
    return withhold.mock.calls.length > 0
  }
  expect([
    isWithheld('KeyK'),
    isWithheld('KeyK', { alt: true }),
    isWithheld('KeyK', { alt: true, repeat: true }),
  ]).toEqual([false, true, true])
  expect(isWithheld('KeyK', { type: 'up' })).toBe(false)
  expect(sent('browser:appHotkey')).toEqual(['down', 'up'].map((type) => ({ combo: 'Ctrl+Alt+K', type })))
  // Pressed in a terminal before the human came here.
  expect(isWithheld('Space', { type: 'up', key: ' ' })).toBe(false)
  expect(sent('browser:appHotkey').slice(2)).toEqual([{ combo: 'Ctrl+Alt+Space', type: 'up' }])
  expect([isWithheld('KeyW'), pane.tabs.length, isWithheld('KeyT'), pane.tabs.length]).toEqual([true, 1, true, 2])
  expect(sent('browser:focusUrl')).toEqual([{ paneId: 'p' }])
  isWithheld('KeyW')
  await vi.advanceTimersByTimeAsync(0)
  expect([liveUrls(), browser.views[0]?.surface.focus.mock.calls.length]).toEqual([['https://a.example/'], 1])

  const reopen = () => [isWithheld('KeyT', { shift: true }), pane.tabs.length, pane.closed.length]
  for (const url of sites(15)) browser.manager.tabs.openTab(pane, url, { activate: false })
  expect(reopen()).toEqual([true, 16, 1])
  pane.tabs.pop()
  expect(reopen()).toEqual([true, 16, 0])
})

test('a page that no program can print is told in its pane', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { pane } = browser.show('p', 'https://a.example/')
  lastView().printToPdf.mockResolvedValue(new Uint8Array(1))
  browser.system.openPath.mockResolvedValue('Не нашлось программы, которая это откроет')
  const ctrlP = { type: 'down', key: 'p', code: 'KeyP', ctrl: true, alt: false, shift: false, meta: false } as const
  lastView().human('key', { ...ctrlP, repeat: false }, () => {})
  vi.useRealTimers()
  await vi.waitFor(() => expect(pane.notice).toBe('Страница не напечатана: Не нашлось программы, которая это откроет'))
})

test('a page before the human prints itself, once for each thing he does there, and he hears why a frame can’t', () => {
  const { pane, window } = browser.show('p', 'https://a.example/')
  const view = lastView()
  view.printToPdf.mockReturnValue(new Promise(() => {}))
  for (let time = 0; time < 3; time++) view.emit('print', true)
  expect(view.printToPdf).toHaveBeenCalledTimes(1)
  view.human('gesture', false)
  browser.manager.setVisible(window.page, pane, false)
  view.emit('print', true)
  browser.manager.setVisible(window.page, pane, true)
  view.emit('print', false)
  expect([view.printToPdf.mock.calls.length, pane.notice]).toEqual([1, expect.stringContaining('не напечатать')])

  opens(view, 'https://a.example/ticket', 'new-window')
  const ticket = lastView()
  ticket.emit('print', true)
  expect(ticket.printToPdf).toHaveBeenCalledTimes(1)
})

test('a page that was opened from a file says why it lacks what comes from the internet', () => {
  const { pane } = browser.show('p', 'file:///site/index.html')
  lastView().emit('message', AUTOFILL_WORLD, REFUSED, { isMain: true, origin: 'null', evaluate: vi.fn() })
  expect(pane.notice).toContain('из файла')
})

test('what comes of a download in a pop-up is told in the pane', async () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const view = lastView()
  view.human('gesture', false)
  expect(opens(view, 'https://bank.example/', 'new-window')).toBe(true)
  downloadsAllowed = false
  const done = Promise.resolve('cancelled' as const)
  await lastView().handlers.download({ url: 'https://bank.example/s', name: 's.pdf', asked: true, done })
  expect(pane.notice).toContain('«s.pdf» заблокировано')
})

test.each([
  ['nothing but its files', '', true, true],
  ['what its opener has written', '', false, false],
  ['a page', 'https://bank.example/thanks', true, false],
])('a pop-up that holds %s closes after the last one: %s', async (_, url, isEmpty, closes) => {
  browser.show('p', 'https://bank.example/')
  lastView().human('gesture', false)
  opens(lastView(), '', 'foreground-tab')
  const popup = lastView()
  popup.state.url = url
  popup.mainFrame.mockReturnValue({ evaluate: async () => isEmpty })
  const answers: ((path: string | undefined) => void)[] = []
  browser.desktop.dialogs.saveFile = () => new Promise((resolve) => answers.push(resolve))
  const done = new Promise<never>(() => {})
  const download = (name: string) => popup.handlers.download({ url: 'https://bank.example/s', name, asked: true, done })
  const first = download('1.csv')
  await vi.waitUntil(() => answers.length > 0)
  // This one asks nothing, while the user still chooses a place for the other.
  await download('2.csv')
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(popup.state.closed).toBe(false)
  answers[0]!('/chosen/1.csv')
  await first
  expect(popup.state.closed).toBe(false)
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(popup.state.closed).toBe(closes)
})

test('what comes of a download is told after the tab that came only for it is gone', async () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const view = lastView()
  view.human('gesture', false)
  expect(opens(view, 'https://a.example/s')).toBe(true)
  downloadsAllowed = false
  const done = Promise.resolve('cancelled' as const)
  await lastView().handlers.download({ url: 'https://a.example/s', name: 's.pdf', asked: true, done })
  lastView().end('page')
  expect([pane.tabs.length, pane.notice]).toEqual([1, expect.stringContaining('«s.pdf» заблокировано')])
})

test('downloads are refused by the setting, and two of one name get two files', async () => {
  const { pane, window } = browser.show('p', 'https://a.example/')
  let arrive = (_outcome: 'unsaved') => {}
  const done = new Promise<'unsaved'>((resolve) => (arrive = resolve))
  const download = (name = 'r.pdf', asked = true) =>
    lastView().handlers.download({ url: 'https://a.example/r', name, asked, done })
  browser.desktop.dialogs.answer.path = (_title, careful) => (careful ? '/by-itself/r.pdf' : '/chosen/r.pdf')
  expect([await download(), await download('r.pdf', false)]).toEqual(['/chosen/r.pdf', '/by-itself/r.pdf'])
  browser.manager.setVisible(window.page, pane, false)
  expect((await Promise.all([download(), download()])).sort()).toEqual([
    join(folder, 'r (1).pdf'),
    join(folder, 'r.pdf'),
  ])
  expect(await download(`${'я'.repeat(300)}.pdf`)).toBe(join(folder, `${'я'.repeat(116)}.pdf`))
  downloadsAllowed = false
  expect([await download(), pane.notice]).toEqual([undefined, expect.stringContaining('«r.pdf» заблокировано')])
  expect(browser.manager.downloading()).toHaveLength(5)
  arrive('unsaved')
  await vi.advanceTimersByTimeAsync(0)
  expect(browser.manager.downloading()).toEqual([])
  expect(pane.notice).toBe(`Файл «${'я'.repeat(116)}.pdf» скачан, но в «${folder}» его не записать.`)
})

test('of a download that could not be put where the user chose he reads where it is', async () => {
  const { pane } = browser.show('p', 'https://a.example/')
  browser.desktop.dialogs.answer.path = () => '/drive/r.pdf'
  const done = Promise.resolve({ path: '/downloads/r.pdf' })
  await lastView().handlers.download({ url: 'https://a.example/r', name: 'r.pdf', asked: true, done })
  await vi.advanceTimersByTimeAsync(0)
  expect(pane.notice).toBe('Скачано: «r.pdf» в «/downloads», потому что в «/drive» не записать.')
})

test('a download that has no place to go to says why', async () => {
  const { show, views } = await createTestBrowser(folder, { downloadsFolder: async () => '/dev/null/x' })
  const { pane } = show('p', 'https://a.example/')
  const download = {
    url: 'https://a.example/r',
    name: 'r.pdf',
    asked: true,
    done: Promise.resolve('cancelled' as const),
  }
  expect(await views.at(-1)!.handlers.download(download)).toBeUndefined()
  expect(pane.notice).toBe('Скачивание «r.pdf» не началось: это не папка.')
})

test('a login that several requests of a page need is asked for once', async () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const question = { url: 'https://a.example/x', host: 'a.example', realm: 'Склад', isProxy: false }
  const login = () => lastView().handlers.login(question, NEVER)
  const first = login()
  const { id } = pane.tabs[0]!.auth!
  const second = login()
  expect(pane.tabs[0]?.auth?.id).toBe(id)
  const typed = { username: 'anna', password: 'x' }
  pane.tabs[0]!.auth!.answer(typed)
  expect(await Promise.all([first, second])).toEqual([typed, typed])
})

test('only a tab that is seen asks for a login, and another application opens only after a yes', async () => {
  const { pane, window } = browser.show('p', 'https://a.example/')
  const login = (signal = NEVER) =>
    lastView().handlers.login({ url: 'https://a.example/x', host: 'a.example', realm: 'Склад', isProxy: false }, signal)
  const leaving = new AbortController()
  const [replaced, left] = [login(), login(leaving.signal)]
  expect(pane.tabs[0]?.auth).toMatchObject({ realm: 'Склад', origin: 'https://a.example' })
  leaving.abort()
  expect([await replaced, await left, pane.tabs[0]?.auth]).toEqual([undefined, undefined, undefined])

  browser.desktop.dialogs.answer.button = () => 0
  for (const url of ['tg://a', 'tg://b', 'ms-msdt:x']) lastView().emit('external', url, url === 'tg://a')
  await vi.advanceTimersByTimeAsync(0)
  expect([browser.system.openAddress.mock.calls, pane.notice]).toEqual([
    [['tg://a']],
    expect.stringContaining('(ms-msdt:-ссылка)'),
  ])

  // By itself a page may ask at any moment, also while the user types.
  await vi.advanceTimersByTimeAsync(60_000)
  lastView().emit('external', 'mailto:a@example.com', false)
  await vi.advanceTimersByTimeAsync(0)
  const { boxes } = browser.desktop.dialogs
  expect(boxes.map(({ careful, defaultButton }) => [careful, defaultButton])).toEqual([
    [undefined, undefined],
    [true, 1],
  ])

  browser.manager.setVisible(window.page, pane, false)
  expect([await login(), pane.tabs[0]?.auth]).toEqual([undefined, undefined])
})

test('a site that was refused local addresses is asked about once, until the user takes his answer back', async () => {
  const { manager } = browser
  const { pane, sent } = browser.show('p', 'https://a.example/')
  const question = async () => {
    await vi.advanceTimersByTimeAsync(1000)
    return (sent('browser:state').at(-1) as { localPrompt?: string }).localPrompt
  }
  const view = lastView()
  const refuse = (...loads: string[]) => {
    for (const url of loads) view.emit('navigationStart', url)
    view.emit('localRefused', 'https://a.example')
    return question()
  }
  expect(await refuse()).toBe('a.example')
  await manager.localAccess.answer(pane, 'b.example', 'allow')
  expect(await question()).toBe('a.example')
  await manager.localAccess.answer(pane, 'a.example', 'later')
  expect(await refuse('https://a.example/next')).toBe(undefined)
  expect(await refuse('https://b.example/', 'https://a.example/')).toBe('a.example')

  const other = browser.show('q', 'https://a.example/')
  lastView().emit('localRefused', 'https://a.example')
  await manager.localAccess.answer(other.pane, 'a.example', 'allow')
  const sites = async () => (await loadProfiles(join(folder, 'browser-profiles.json'))).localSites('main')
  expect([await question(), await sites()]).toEqual([undefined, [{ origin: 'https://a.example', allowed: true }]])
  // Only a frame of another site is still refused then.
  const tab = pane.tabs[0]!
  tab.driving = true
  expect([await refuse(), tab.agentNotes]).toEqual([undefined, []])
  tab.driving = false
  await manager.localAccess.forget('main', 'https://a.example')
  expect([await refuse(), await sites()]).toEqual(['a.example', []])
})

test('a page’s dialog waits until its tab is seen, and a thousand of them can be silenced', async () => {
  const { pane, window } = browser.show('p', 'https://a.example/')
  const { dialogs } = browser.desktop
  const ask = () => lastView().handlers.dialog({ type: 'confirm', url: 'https://a.example/', message: 'Да?' }, NEVER)
  dialogs.answer.button = ({ buttons }) => Math.max(0, buttons.indexOf('Больше не показывать'))
  browser.manager.setVisible(window.page, pane, false)
  const first = ask()
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(dialogs.boxes).toEqual([])
  browser.manager.setVisible(window.page, pane, true)
  expect(await first).toEqual({ accept: true })
  for (let dialog = 0; dialog < 1000; dialog++) expect(await ask()).toEqual({ accept: false })
  expect(dialogs.boxes.map(({ message }) => message)).toEqual(Array(2).fill('Сайт a.example спрашивает'))

  // A page that loads itself again stays silent; one that comes later may ask.
  lastView().emit('navigated', { sameDocument: false })
  expect(await ask()).toEqual({ accept: false })
  await vi.advanceTimersByTimeAsync(MINUTE)
  lastView().emit('navigated', { sameDocument: false })
  expect(await ask()).toEqual({ accept: true })
})

test('a hidden tab asks at once when the page that it has opened stands still until then', async () => {
  const { pane, window } = browser.show('p', 'https://a.example/', 'https://a.example/opened')
  const { manager, desktop } = browser
  const ask = () => first.handlers.dialog({ type: 'alert', url: 'https://a.example/', message: 'Да?' }, NEVER)
  const first = lastView()
  manager.tabs.activateTab(pane, pane.tabs[1]!.id)
  first.waitsWith.mockImplementation((other) => other === pane.attached)
  expect(await ask()).toEqual({ accept: true })

  manager.setVisible(window.page, pane, false)
  await vi.advanceTimersByTimeAsync(MINUTE)
  const later = ask()
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(desktop.dialogs.boxes).toHaveLength(1)
  manager.setVisible(window.page, pane, true)
  expect(await later).toEqual({ accept: true })
})

test('what the menu of a page could not copy is told: the next paste would bring something else', async () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const { surface, human } = lastView()
  surface.showMenu.mockImplementation(async (items) =>
    items.findIndex((item) => item !== 'separator' && item.label === 'Копировать картинку'),
  )
  surface.copyImage.mockRejectedValueOnce(new Error('картинка слишком большая'))
  const hit = { linkURL: '', srcURL: 'https://a.example/p.avif', mediaType: 'image', selectionText: '' } as const
  human('contextMenu', { ...hit, x: 1, y: 1, isEditable: false, editFlags: {} })
  await vi.advanceTimersByTimeAsync(0)
  expect(pane.notice).toBe('Скопировать не удалось: картинка слишком большая')
})

test('a deleted profile is erased, and its panes go on in the default one', async () => {
  const { manager } = browser
  const { pane, window } = browser.show('p', 'https://a.example/')
  const { id = '' } = (await manager.profiles.createProfile('  Моя   работа ')).profiles[1] ?? {}
  manager.tabs.setPaneProfile(pane, id)
  browser.desktop.dialogs.answer.button = ({ buttons }) => buttons.indexOf('Остаться')
  lastView().human('gesture', true)
  lastView().asksToStay.mockResolvedValueOnce(true)
  expect((await manager.upkeep.deleteProfile(id, window)).profiles).toHaveLength(2)
  expect((await loadProfiles(join(folder, 'browser-profiles.json'))).list().profiles[1]?.name).toBe('Моя работа')
  await manager.upkeep.deleteProfile(id, window)
  expect((await manager.upkeep.deleteProfile('main', window)).profiles).toHaveLength(1)
  expect([browser.views.map(({ partition }) => partition), browser.erased]).toEqual([
    ['agent-main', `agent-${id}`, 'agent-main'],
    [`agent-${id}`],
  ])
  expect(liveUrls()).toEqual(['https://a.example/'])

  // The saved pane still names the deleted one, which is no wish for another default.
  const [, other] = (await manager.profiles.createProfile('Другая')).profiles
  await manager.profiles.setDefaultProfile(other!.id)
  manager.attach(window.page, 'p', { profileId: id, tabs: [], activeIndex: 0 })
  expect([pane.profileId, browser.views.length]).toEqual(['main', 3])
})

test('a profile whose logins cannot be erased stays listed, so that the user can try again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { manager, web } = browser
  const { window } = browser.show('p', 'https://a.example/')
  const { id = '' } = (await manager.profiles.createProfile('Работа')).profiles[1] ?? {}
  vi.spyOn(web, 'partition').mockReturnValueOnce({ erase: () => Promise.reject(new Error('занято')) } as never)
  await expect(manager.upkeep.deleteProfile(id, window)).rejects.toThrow('Профиль не удалён')
  expect(manager.profiles.list().profiles).toHaveLength(2)
  expect((await manager.upkeep.deleteProfile(id, window)).profiles).toHaveLength(1)
})

test('a damaged list of profiles is kept beside the new one', async () => {
  writeFileSync(join(folder, 'other.json'), '{"profiles": [{"id": "wo')
  expect((await loadProfiles(join(folder, 'other.json'))).list().defaultId).toBe('main')
  expect(readdirSync(folder).join()).toContain('other.json.broken-')
})

test('a service of the application is kept from pages as soon as it listens', async () => {
  vi.useRealTimers()
  vi.stubEnv('YELTO_DATA_DIR', folder)
  const { desktop, web } = browser
  await startBrowser({
    desktop: { ...desktop, web: async () => web },
    opener: { openAddress: vi.fn() },
    settings: createSettingsInForce(),
    keychain: createMemoryKeychain(),
    ownPorts: loopbackPorts,
    hotkeysOf: () => undefined,
    callHuman: () => () => {},
    announcePick: vi.fn(),
  })
  const { port, stop } = await openOnLoopback(createServer(), 0)
  expect(web.applyRules).toHaveBeenCalledOnce()
  expect(loopbackPorts()).toContain(port)
  stop()
})
