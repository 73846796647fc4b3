import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Download, WindowOpenRequest } from '#desktop'
import type { RawPick } from '#main/browser/automation'
import type { BrowserTabs } from '#shared/browser'
import type { LoadedState } from '#shared/window/state'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createTestBrowser } from '../testing.ts'
import { createHumanCalls } from './human-calls.ts'

const HOME = 'https://home.example/'
const MINUTE = 60_000
const RAW: RawPick = {
  backendNodeId: 7,
  generation: 1,
  tag: 'button',
  role: 'button',
  name: 'Отправить',
  text: '',
  value: '',
  isPassword: false,
  selector: 'form > button.primary',
  attrs: {},
  ancestors: [],
  rect: { x: 1.4, y: 2, width: 30, height: 10 },
  styles: {},
  html: '',
  url: 'https://a.example/',
  title: '',
}

let folder: string
let browser: Awaited<ReturnType<typeof createTestBrowser>>
let worksUnseen: boolean
const endCall = vi.fn()
const alive = new Set<string>()

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'agents-'))
  worksUnseen = true
  browser = await createTestBrowser(folder, {
    worksUnseen: () => worksUnseen,
    agentPaneAlive: (paneId) => alive.has(paneId),
    callHuman: () => endCall,
  })
  endCall.mockClear()
  vi.useFakeTimers()
})

afterEach(() => {
  vi.useRealTimers()
  alive.clear()
  removeFolder(folder)
})

const tools = () => browser.manager.agents.forTools
const urlsAndOwners = () =>
  tools()
    .listTabs('p')
    .map(({ url, agent }) => [url, agent?.paneId])

test('the human’s free tab goes to the first agent, and nobody ever gets another’s tab', () => {
  const { pane, sent } = browser.show('p', 'https://a.example/')
  const first = tools().tabForAgent('p', { paneId: 'anna' })
  expect(first).toBe(pane.activeTabId)
  const second = tools().tabForAgent('p', { paneId: 'boris' })
  const own = tools().openTab('p', 'https://iso.example/', {
    activate: false,
    owner: { paneId: 'vera', isolated: true },
  })!
  tools().driverForTab('p', own)
  expect(tools().listTabs('p')).toMatchObject([
    { id: first, url: 'https://a.example/', agent: { paneId: 'anna' } },
    { id: second, url: HOME, agent: { paneId: 'boris' } },
    { id: own, agent: { paneId: 'vera', isolated: true } },
  ])
  expect([pane.activeTabId, tools().tabForAgent('p', { paneId: 'boris' })]).toEqual([first, second])
  expect(browser.views.map(({ partition }) => partition)).toEqual(['agent-main', 'agent-iso-vera'])

  // What agents did unseen ends with them, also in the saved state.
  vi.advanceTimersByTime(1000)
  expect(sent('browser:persist').at(-1)).toEqual({
    paneId: 'p',
    tabs: [{ url: 'https://a.example/', agent: { paneId: 'anna' } }],
    activeIndex: 0,
  })
  for (const paneId of ['anna', 'boris', 'vera']) browser.manager.agents.owners.releaseAgentTabs(paneId)
  expect(urlsAndOwners()).toEqual([['https://a.example/', undefined]])
})

test('an agent leaves the page alone in which the human is writing', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  browser.views[0]!.human('gesture', true)
  const tabId = tools().tabForAgent('p', { paneId: 'anna' })
  expect(tabId).not.toBe(pane.activeTabId)
  void tools().requestHuman('p', 'введите код', 5000, { tabId, agentPaneId: 'anna' })
  expect(tabId).not.toBe(pane.activeTabId)
  vi.advanceTimersByTime(3000)
  expect(tools().tabForAgent('p', { paneId: 'boris' })).toBe(pane.activeTabId)
})

test('an agent that goes elsewhere leaves the human the page that he has opened', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  browser.manager.commands.navigate(pane, 'https://docs.example/long')
  const go = (url: string, paneId: string) => tools().tabForAgent('p', { paneId }, url)
  expect(go('https://b.example/', 'anna')).not.toBe(pane.activeTabId)
  expect(go('docs.example/other', 'boris')).toBe(pane.activeTabId)
})

test('an agent that comes to its own server hears that its login could end another’s on the next port, unless its cookies are its own', async () => {
  browser.show('his', 'http://localhost:3000/form')
  browser.show('p', 'https://a.example/')
  const visit = async (url: string, isolated = false) => {
    const id = tools().openTab('p', 'https://b.example/', { activate: false, owner: { paneId: 'anna', isolated } })!
    await tools().tabForVisit('p', id, url)
    return tools().takeAgentNotes('p', id)
  }
  expect(await visit('localhost:3001')).toEqual([expect.stringContaining('isolated true')])
  expect(await visit('localhost:3001', true)).toEqual([])
  expect(await visit('http://localhost:3000/other')).toEqual([])
  expect(await visit('http://127.0.0.1:3001')).toEqual([])
  const opened = tools().openTab('p', 'http://localhost:3001/', { activate: false, owner: { paneId: 'anna' } })!
  expect(tools().takeAgentNotes('p', opened)).toEqual([expect.stringContaining('isolated true')])
})

test('an agent hears that another one works at the same site with the same login, and nothing where only the human does', async () => {
  browser.show('p', 'https://his.example/')
  const open = (paneId: string, url: string, isolated = false) => {
    const id = tools().openTab('p', url, { activate: false, owner: { paneId, isolated } })!
    return tools().takeAgentNotes('p', id)
  }
  expect(open('anna', 'https://shop.example/login')).toEqual([])
  expect(open('anna', 'https://shop.example/cart')).toEqual([])
  expect(open('boris', 'https://shop.example/admin')).toEqual([expect.stringContaining('isolated true')])
  expect(open('boris', 'https://shop.example/admin', true)).toEqual([])
  expect(open('boris', 'https://his.example/orders')).toEqual([])
})

test('an agent closes no page of its own in which the human has written', () => {
  browser.show('p', 'https://a.example/')
  const own = tools().openTab('p', 'https://form.example/', { owner: { paneId: 'anna' }, activate: true })!
  browser.views.at(-1)!.human('gesture', true)
  expect(tools().closeTab('p', own)).toBe(false)
  expect(urlsAndOwners()).toContainEqual(['https://form.example/', undefined])
})

test('an agent closes no page of its own over which the human types an address', () => {
  const { window } = browser.show('p', 'https://a.example/')
  const own = tools().openTab('p', 'https://b.example/', { owner: { paneId: 'anna' }, activate: true })!
  browser.manager.useBars(window, 'p')
  expect(tools().closeTab('p', own)).toBe(false)
  expect(urlsAndOwners()).toContainEqual(['https://b.example/', undefined])
})

// A busy page may give no answer.
test.each([true, undefined])(
  'an agent leaves its own page until what the human has written there is sent: %s',
  async (written) => {
    browser.show('p', 'https://a.example/')
    const own = tools().openTab('p', 'https://form.example/', { owner: { paneId: 'anna' }, activate: true })!
    const view = browser.views.at(-1)!
    let isWritten = written
    view.mainFrame.mockReturnValue({ isMain: true, origin: '', evaluate: async () => isWritten })
    const go = () => tools().tabForVisit('p', own, 'https://b.example/')
    expect(await go()).toBe(own)
    view.human('gesture', true)
    isWritten = false
    expect(await go()).toBe(own)
    isWritten = written
    expect(await go()).not.toBe(own)
    expect(urlsAndOwners()).toEqual([
      ['https://a.example/', undefined],
      ['https://form.example/', undefined],
      [HOME, 'anna'],
    ])
  },
)

test('a page that the human has opened stays his when the agent that looked at it goes elsewhere or closes it', async () => {
  const { pane } = browser.show('p', 'https://a.example/')
  browser.manager.commands.navigate(pane, 'https://docs.example/long')
  const his = tools().tabForAgent('p', { paneId: 'anna' })!
  expect([his, await tools().tabForVisit('p', his, 'docs.example/other')]).toEqual([pane.activeTabId, his])
  const own = (await tools().tabForVisit('p', his, 'https://b.example/'))!
  expect(urlsAndOwners()).toEqual([
    ['https://docs.example/long', undefined],
    [HOME, 'anna'],
  ])
  expect(tools().takeAgentNotes('p', own)).toEqual([expect.stringContaining(his)])
  expect([await tools().tabForVisit('p', own, 'https://c.example/'), tools().closeTab('p', own)]).toEqual([own, true])

  expect([tools().tabForAgent('p', { paneId: 'boris' }), tools().closeTab('p', his)]).toEqual([his, false])
  // What he has written there would go with the page also on its own site.
  browser.views[0]!.human('gesture', true)
  vi.advanceTimersByTime(MINUTE)
  expect(tools().tabForAgent('p', { paneId: 'boris' }, 'docs.example/other')).not.toBe(his)
  tools().closeTab('p', pane.tabs[1]!.id)
  expect(urlsAndOwners()).toEqual([['https://docs.example/long', undefined]])
})

test('what the human has written in his page is not left for an agent, and the page is his after a restart too', async () => {
  const { pane, window, sent } = browser.show('p', 'https://a.example/')
  browser.manager.commands.navigate(pane, 'https://docs.example/')
  alive.add('anna')
  tools().tabForAgent('p', { paneId: 'anna' })
  browser.manager.setVisible(window.page, pane, false)
  const question = { type: 'beforeunload', url: '', message: '' } as const
  const mayLeave = () => browser.views[0]!.handlers.dialog(question, new AbortController().signal)
  expect(await mayLeave()).toEqual({ accept: true })
  browser.views[0]!.human('gesture', true)
  expect(await mayLeave()).toEqual({ accept: false })

  vi.advanceTimersByTime(1000)
  const { tabs } = sent('browser:persist').at(-1) as BrowserTabs
  browser.manager.closePane(pane)
  browser.manager.attach(window.page, 'p', { tabs: tabs ?? [], activeIndex: 0 })
  const his = tools().tabForAgent('p', { paneId: 'anna' })!
  expect(await tools().tabForVisit('p', his, 'https://b.example/')).not.toBe(his)
  expect(urlsAndOwners()).toEqual([
    ['https://docs.example/', undefined],
    [HOME, 'anna'],
  ])
})

test('a script that leads the page in front away leaves the human what he has written there', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  tools().driverForVisit('p')
  expect(pane.tabs).toHaveLength(1)
  browser.views[0]!.human('gesture', true)
  expect(() => tools().driverForVisit('p')).toThrow('текст человека')
  vi.advanceTimersByTime(3000)
  tools().driverForVisit('p')
  expect([pane.activeTabId, browser.views[0]!.isClosed()]).toEqual([pane.tabs[1]?.id, false])
})

test('what an agent shows by itself takes no page away in which the human is writing', () => {
  const { pane, window } = browser.show('p', 'https://a.example/')
  const his = pane.activeTabId
  const own = tools().openTab('p', 'https://b.example/', { activate: false, owner: { paneId: 'anna' } })!
  browser.views[0]!.human('gesture', true)
  expect([tools().activateTab('p', own), tools().openTab('p', 'https://c.example/') && pane.activeTabId]).toEqual([
    false,
    his,
  ])
  vi.advanceTimersByTime(3000)
  browser.manager.useBars(window, 'p')
  expect([tools().activateTab('p', own), pane.activeTabId]).toEqual([false, his])
  browser.manager.useBars(window, '')
  expect([tools().activateTab('p', own), pane.activeTabId]).toEqual([true, own])
})

test('a pane that an agent raised gets the saved tabs when a window shows it, and none twice', () => {
  const [a, b] = ['https://a.example/', 'https://b.example/']
  const saved = [{ url: a }, { url: b, agent: { paneId: 'anna' } }, { url: b, agent: { paneId: 'boris' } }]
  alive.add('anna')
  tools().ensureHeadless('p', { tabs: [{ url: a }] })
  tools().tabForAgent('p', { paneId: 'vera' })
  expect(urlsAndOwners()).toEqual([
    [a, undefined],
    [HOME, 'vera'],
  ])
  const { window } = browser.show('other')
  browser.manager.attach(window.page, 'p', { tabs: saved, activeIndex: 0 })
  expect(urlsAndOwners()).toEqual([
    [b, 'anna'],
    [a, undefined],
    [HOME, 'vera'],
  ])
  expect(tools().describePane('p')).toMatchObject({ url: a, headless: false })
})

test('one agent at a time waits for the human, and takes back only its own call', async () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const tab = tools().openTab('p', 'https://code.example/', { activate: false, owner: { paneId: 'anna' } })!
  const asker = { tabId: tab, agentPaneId: 'anna' }
  const asked = tools().requestHuman('p', 'код из письма', 0, asker)
  expect([pane.activeTabId, pane.helpRequest?.until]).toEqual([tab, Date.now() + 1000])
  await expect(tools().requestHuman('p', 'и мне', 5000, { agentPaneId: 'boris' })).rejects.toMatchObject({
    code: 'human_pending',
  })
  tools().cancelHuman('p', 'boris')
  browser.manager.tabs.activateTab(pane, pane.tabs[0]?.id)
  expect(endCall).not.toHaveBeenCalled()
  expect(browser.manager.agents.help.resolveHuman(pane)).toBe(true)
  expect(await asked).toEqual({ resolved: 'human', url: 'https://code.example/', title: '' })

  const late = tools().requestHuman('p', 'капча', 30_000, asker)
  vi.advanceTimersByTime(30_000)
  expect((await late).resolved).toBe('timeout')
  const closing = tools().requestHuman('p', 'оплата', 30_000)
  browser.manager.closePane(pane)
  expect([(await closing).resolved, (await tools().requestHuman('p', 'поздно', 1)).resolved]).toEqual([
    'closed',
    'closed',
  ])
  expect(endCall).toHaveBeenCalledTimes(3)
})

test('who has come to help gets the time that he needs, within limits', async () => {
  browser.show('p', 'https://a.example/')
  const over = vi.fn()
  const ask = () =>
    void tools()
      .requestHuman('p', 'код из письма', 30_000)
      .then(({ resolved }) => over(resolved))
  async function work(seconds: number) {
    for (let second = 0; second < seconds; second += 20) {
      await vi.advanceTimersByTimeAsync(20_000)
      browser.views[0]!.human('gesture', true)
    }
  }
  ask()
  await work(60)
  expect(over).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(over.mock.calls).toEqual([['timeout']])
  ask()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(over).toHaveBeenCalledTimes(2)
  ask()
  await work(11 * 60)
  expect(over).toHaveBeenCalledTimes(3)
})

test('an agent calls each time, comes forward once in three minutes, and tears nobody out of another program', () => {
  const broadcast = vi.fn()
  const window = browser.desktop.windows.create({ title: '', width: 9, height: 9, backgroundColor: '' })
  const flash = vi.spyOn(window, 'flash')
  const ui = () => ({ windows: { main: () => window, hasFocus: window.isFocused } }) as never
  const [push, drop] = [vi.fn(), vi.fn()]
  const call = createHumanCalls({ ui, broadcast }, { attentionPush: push, attentionDropWaiting: drop })
  call('away', 'код')()
  expect(drop.mock.calls).toEqual([['pane', 'away']])
  expect(flash.mock.calls).toEqual([[true]])
  window.show()
  window.focus()
  for (const wait of [0, 179_000, 1000]) {
    vi.advanceTimersByTime(wait)
    call('p', 'код')
  }
  expect(flash).toHaveBeenCalledOnce()
  expect(broadcast.mock.calls.map(([, { quiet }]) => quiet)).toEqual([undefined, undefined, true, undefined])
  expect(push.mock.calls.map(([{ refId, text }]) => [refId, text])).toEqual(
    ['away', 'p', 'p', 'p'].map((paneId) => [paneId, 'код']),
  )
})

test('a take-over ends what runs, also for a driver that is made meanwhile, and passes', async () => {
  const { pane, sent } = browser.show('p', 'https://a.example/')
  tools().noteAgentActivity('p')
  expect(tools().takeOver('p')).toBe(true)
  const driver = tools().driverFor('p')!
  await expect(driver.snapshot()).rejects.toMatchObject({ code: 'human_took_over' })
  expect(tools().describePane('p')).toMatchObject({ agentBusy: false, blockedMs: 30_000 })
  vi.advanceTimersByTime(30_000)
  expect(sent('browser:state').at(-1)).toHaveProperty('agentBlockedUntil')
  vi.advanceTimersByTime(400)
  expect(pane.agentBlockedUntil).toBe(0)
  expect(sent('browser:state').at(-1)).not.toHaveProperty('agentBlockedUntil')
})

test('with background work switched off, an agent gets no picture of what the human does not see', async () => {
  browser.show('p', 'https://a.example/')
  const hidden = tools().openTab('p', 'https://b.example/', { activate: false, owner: { paneId: 'anna' } })!
  worksUnseen = false
  await expect(tools().driverForTab('p', hidden)?.screenshot()).rejects.toMatchObject({
    code: 'view_hidden',
    message: expect.stringMatching(/^фоновая работа агента с браузером выключена в настройках/),
  })
})

test('a sign-in page that an agent opens keeps its window, any other becomes a tab of that agent', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const tab = tools().tabForAgent('p', { paneId: 'anna' })!
  const open = (url: string) => {
    const accept: WindowOpenRequest['accept'] = (handlers) => browser.makeView('adopted', handlers)
    browser.views[0]!.handlers.windowOpen({ url, disposition: 'new-window', accept })
    return tools().takeSpawned('p', tab)
  }
  const spawned = open('https://b.example/')
  expect(tools().listTabs('p')).toMatchObject([{ id: tab }, { id: spawned, agent: { paneId: 'anna' } }])
  expect([pane.activeTabId, tools().takeSpawned('p', tab)]).toEqual([tab, undefined])

  const window = open('https://b.example/oauth2/start')!
  expect(tools().listTabs('p').at(-1)).toMatchObject({ id: window, title: 'Окно входа (окно)' })
  expect(tools().takeAgentNotes('p', tab)).toEqual([expect.stringContaining(`передавай tabId=${window}`)])
  browser.views.at(-1)!.emit('navigationStart', 'https://b.example/oauth2/start')
  expect(tools().logFor('p', window)?.pages).toHaveLength(1)
  tools().closeTab('p', window)
  expect([tools().listTabs('p').length, tools().takeAgentNotes('p', tab)]).toEqual([
    2,
    [expect.stringContaining('закрылось')],
  ])
})

test('an agent hears of the files for which its click has opened a tab, though that has closed itself', async () => {
  browser.show('p', 'https://a.example/')
  const tab = tools().tabForAgent('p', { paneId: 'anna' })!
  const accept: WindowOpenRequest['accept'] = (handlers) => browser.makeView('adopted', handlers)
  browser.views[0]!.handlers.windowOpen({ url: 'https://a.example/report', disposition: 'foreground-tab', accept })
  const { handlers, end } = browser.views.at(-1)!
  const download = (name: string, done: Download['done']) =>
    handlers.download({ url: `https://a.example/${name}`, name, asked: false, done })
  await download('short.csv', Promise.resolve({ path: '/d/short.csv' }))
  let finish = () => {}
  const done = new Promise<{ path: string }>((resolve) => {
    finish = () => resolve({ path: '/d/long.csv' })
  })
  await download('long.csv', done)
  end('page')
  finish()
  await done
  expect(tools().listTabs('p')).toHaveLength(1)
  expect(tools().takeAgentNotes('p', tab)).toEqual(['файл скачан: /d/short.csv', 'файл скачан: /d/long.csv'])
})

test('what the human opens from an agent’s page comes to the front and is his', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const tab = tools().tabForAgent('p', { paneId: 'anna' })!
  tools().driverForTab('p', tab)
  const view = browser.views[0]!
  const open = (disposition: WindowOpenRequest['disposition'], ...urls: string[]) => {
    vi.advanceTimersByTime(1000)
    browser.manager.tabs.activateTab(pane, tab)
    view.human('gesture', false)
    const accept: WindowOpenRequest['accept'] = (handlers) => browser.makeView('adopted', handlers)
    for (const url of urls) view.handlers.windowOpen({ url, disposition, accept })
  }
  // The first covers the page that opens the second.
  open('foreground-tab', 'https://found.example/', 'https://also.example/')
  expect(pane.tabs.map(({ id, agent }) => [id === pane.activeTabId, agent?.paneId])).toEqual([
    [false, 'anna'],
    [false, undefined],
    [true, undefined],
  ])
  open('new-window', 'https://receipt.example/')
  open('new-window', 'https://b.example/oauth2/start')
  expect([pane.tabs.length, pane.tabs[0]?.popups.size]).toEqual([3, 2])
  expect([tools().takeSpawned('p', tab), tools().takeAgentNotes('p', tab)]).toEqual([undefined, []])

  // What he listens to goes on while he looks elsewhere.
  view.state.audible = true
  browser.manager.tabs.openTab(pane)
  expect(view.setMuted).not.toHaveBeenCalledWith(true)
})

test('what a page asks of a human in an agent’s tab is answered without him, and the agent hears of it', async () => {
  browser.show('p', 'https://a.example/')
  const tab = tools().openTab('p', 'https://b.example/', { activate: false, owner: { paneId: 'anna' } })!
  tools().driverForTab('p', tab)
  const { handlers, emit } = browser.views.at(-1)!
  const never = new AbortController().signal
  const challenge = { url: 'https://b.example/', host: 'b.example', realm: '', isProxy: false }
  expect(await handlers.login(challenge, never)).toBeUndefined()
  emit('external', 'tel:112', true)
  expect(tools().takeAgentNotes('p', tab)).toEqual([
    expect.stringContaining('browser_request_human'),
    expect.stringContaining('приложение для звонков'),
  ])
  expect(browser.system.openAddress).not.toHaveBeenCalled()
})

test('whoever did something in the page last is asked by it: the human too, a moment after the agent', async () => {
  const { pane } = browser.show('p', 'https://stage.example/')
  const { dialogs } = browser.desktop
  const tab = tools().tabForAgent('p', { paneId: 'anna' })!
  const view = browser.views.at(-1)!
  const login = () => {
    const challenge = { url: 'https://stage.example/', host: 'stage.example', realm: '', isProxy: false }
    void view.handlers.login(challenge, new AbortController().signal)
    return pane.tabs[0]?.auth !== undefined
  }
  const mayLeave = () =>
    view.handlers.dialog({ type: 'beforeunload', url: '', message: '', asked: true }, new AbortController().signal)
  const act = () => expect(tools().driverForTab('p', tab)!.snapshot()).rejects.toThrow()
  await act()
  expect(login()).toBe(false)

  // It has called him for that, and he loads the page anew.
  void tools().requestHuman('p', 'войти', MINUTE, { tabId: tab, agentPaneId: 'anna' })
  vi.advanceTimersByTime(1000)
  browser.manager.commands.reload(pane, false)
  expect(login()).toBe(true)

  vi.advanceTimersByTime(1000)
  await act()
  pane.tabs[0]?.auth?.answer()
  expect(login()).toBe(false)
  vi.advanceTimersByTime(2000)
  view.human('gesture', true)
  dialogs.answer.button = ({ buttons }) => buttons.indexOf('Остаться')
  expect([await mayLeave(), dialogs.boxes.length]).toEqual([{ accept: false }, 1])

  // It has looked at the page once more, and «Назад» would take his text.
  await act()
  vi.advanceTimersByTime(2000)
  browser.manager.commands.go(pane, 'goBack')
  expect([await mayLeave(), dialogs.boxes.length]).toEqual([{ accept: false }, 2])
})

/** The first agent works in the tab that the human sees; its commands reach the page and get no answer. */
function workTogether() {
  const { pane } = browser.show('p', 'https://a.example/')
  const tab = tools().tabForAgent('p', { paneId: 'anna' })!
  const view = browser.views.at(-1)!
  view.openProtocol.mockReturnValue(new Promise(() => {}))
  /** The page opens another; whose is it? */
  const openAnother = () => {
    const accept: WindowOpenRequest['accept'] = (handlers) => browser.makeView('adopted', handlers)
    view.handlers.windowOpen({ url: 'https://b.example/', disposition: 'foreground-tab', accept })
    return pane.tabs.at(-1)?.agent?.paneId ?? 'human'
  }
  return { pane, view, driver: tools().driverForTab('p', tab)!, openAnother }
}

test('what a page asks and opens after the human’s press is his, also while an agent waits there for something', async () => {
  const { view, driver, openAnother } = workTogether()
  const { dialogs } = browser.desktop
  const ask = (type: 'confirm' | 'beforeunload', asked: boolean) =>
    view.handlers.dialog({ type, url: '', message: 'Удалить?', asked }, new AbortController().signal)
  driver.waitFor({ text: 'Готово', ms: MINUTE }).catch(() => {}) // the test ends first
  await vi.advanceTimersByTimeAsync(1000)
  expect([await ask('confirm', false), dialogs.boxes.length]).toEqual([{ accept: false }, 0])
  view.human('gesture', false)
  dialogs.answer.button = () => 0
  expect([await ask('confirm', true), dialogs.boxes.length]).toEqual([{ accept: true }, 1])
  dialogs.answer.button = ({ buttons }) => buttons.indexOf('Остаться')
  expect([await ask('beforeunload', true), dialogs.boxes.length]).toEqual([{ accept: false }, 2])
  expect(openAnother()).toBe('human')
})

/** A sign-in window that the agent's page has opened: both may sign in there. */
function signInTogether() {
  const { pane, view: opener } = workTogether()
  const accept: WindowOpenRequest['accept'] = (handlers) => browser.makeView('adopted', handlers)
  opener.handlers.windowOpen({ url: 'https://b.example/oauth2/start', disposition: 'new-window', accept })
  const view = browser.views.at(-1)!
  view.openProtocol.mockReturnValue(new Promise(() => {}))
  return { pane, view, driver: tools().driverForTab('p', tools().listTabs('p').at(-1)!.id)! }
}

test.each([workTogether, signInTogether])(
  'an agent’s input waits while the human is at work in the page, or his next letters would go to its field: %o',
  async (begin) => {
    const { view, driver } = begin()
    view.human('gesture', false)
    const click = vi.fn()
    driver.click('e1').catch(click)
    for (let letters = 0; letters < 3; letters++) {
      await vi.advanceTimersByTimeAsync(2000)
      expect(view.openProtocol).not.toHaveBeenCalled()
      view.human('gesture', true)
    }
    await vi.waitFor(() => expect(view.openProtocol).toHaveBeenCalled())
    expect(click).not.toHaveBeenCalled()
  },
)

test('who is called to a sign-in window finds its tab in front, and has come to help while he is at work there', async () => {
  const { view, pane } = signInTogether()
  const [opener] = pane.tabs
  const window = tools().listTabs('p').at(-1)!
  browser.manager.tabs.openTab(pane, 'https://c.example/')
  const over = vi.fn()
  void tools().requestHuman('p', 'войти', 30_000, { tabId: window.id, agentPaneId: 'anna' }).then(over)
  expect(pane.activeTabId).toBe(opener!.id)
  browser.manager.tabs.activateTab(pane, pane.tabs.at(-1)!.id)
  await vi.advanceTimersByTimeAsync(20_000)
  view.human('gesture', true)
  await vi.advanceTimersByTimeAsync(59_000)
  expect(over).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  expect(over).toHaveBeenCalledOnce()
})

test('while an agent’s input waits for the human, what the page asks and opens is still his', async () => {
  const { view, driver, openAnother } = workTogether()
  const { dialogs } = browser.desktop
  view.human('gesture', false)
  driver.click('e1').catch(() => {}) // the test ends first
  await vi.advanceTimersByTimeAsync(1000)
  view.human('gesture', false)
  // The site has thought about his password for long.
  const question = { type: 'alert', url: '', message: 'Неверный пароль', asked: false } as const
  await view.handlers.dialog(question, new AbortController().signal)
  expect(dialogs.boxes).toHaveLength(1)
  expect(openAnother()).toBe('human')
})

test('an agent stops in the middle of its input when the human does something there, or its keys would go to his field', async () => {
  const { view, driver } = workTogether()
  const answer = {
    targetInfo: { targetId: 'page' },
    frameTree: { frame: { id: 'frame' } },
    executionContextId: 1,
    result: { value: { leaving: false } },
  }
  const send = vi.fn(async (method: string) => {
    // The command has begun, and asks the page before it presses the key.
    if (method === 'Runtime.evaluate') view.human('gesture', true)
    return answer
  })
  view.openProtocol.mockResolvedValue({ send, on: () => () => {}, close() {} })
  await expect(driver.pressKey('Enter')).rejects.toThrow('человек сам взялся')
  expect(send.mock.calls.map(([method]) => method)).not.toContain('Input.dispatchKeyEvent')
})

test('a number names one element for good, and no word of a page can press a key', () => {
  const { pane } = browser.show('p', 'https://a.example/')
  const { picks } = browser.manager.agents
  const pick = (more: Partial<RawPick> = {}) => picks.onPicked(pane, pane.activeTabId, { ...RAW, ...more })
  for (let count = 0; count < 9; count++) pick()
  picks.clearPicks(pane, 'p5')
  pick({ name: '\x1b[201~\nrm -rf\r\u202e!\u009b', isPassword: true, value: 'тайна', text: 'тайна', html: 'тайна' })
  const ids = tools().picksFor('p')
  expect(ids.map(({ id }) => id)).toEqual(['p2', 'p3', 'p4', 'p6', 'p7', 'p8', 'p9', 'p10'])
  expect(ids.at(-1)).toMatchObject({ name: '[201~ rm -rf !', text: '', html: '<button type="password">' })
  expect(JSON.stringify(ids)).not.toContain('тайна')
  // In another tab only its selector finds it.
  expect(picks.refOf(pane, 'p10', pane.activeTabId)).toMatchObject({ backendNodeId: 7, generation: 1 })
  expect(picks.refOf(pane, 'p10', 'other')).toMatchObject({ backendNodeId: 0, selector: RAW.selector })
})

test('an agent’s tab keeps its page while the agent thinks, and a quarter of an hour longer', async () => {
  browser.show('p', 'https://a.example/')
  const tab = tools().openTab('p', 'https://b.example/', { activate: false, owner: { paneId: 'anna' } })!
  tools().driverForTab('p', tab)
  const suspended = () => tools().listTabs('p')[1]?.suspended
  await vi.advanceTimersByTimeAsync(14 * 60_000)
  expect(suspended()).toBeUndefined()
  await vi.advanceTimersByTimeAsync(2 * 60_000)
  expect(suspended()).toBe(true)
})

test('what an agent has filled in waits for the human to check it, until it is sent', async () => {
  browser.show('p', 'https://a.example/')
  const tab = tools().openTab('p', 'https://form.example/', { activate: false, owner: { paneId: 'anna' } })!
  const driver = tools().driverForTab('p', tab)!
  const form = browser.views.at(-1)!
  const answer = {
    targetInfo: { targetId: 'form' },
    frameTree: { frame: { id: 'frame' } },
    executionContextId: 1,
    result: { value: { trouble: 'stale' } },
  }
  form.openProtocol.mockResolvedValue({ send: async () => answer, on: () => () => {}, close() {} })
  form.mainFrame.mockReturnValue({ evaluate: async () => true })
  driver.type('e1', 'Анна').catch(() => {}) // there is no page to take the letters
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  expect(form.isClosed()).toBe(false)
  // The next page holds text too, such as what was searched, but none of the agent's.
  form.emit('navigated', { sameDocument: false })
  await vi.advanceTimersByTimeAsync(12 * MINUTE)
  expect(form.isClosed()).toBe(true)
})

test('the storage of an isolated tab goes with its agent’s pane, at the latest a day later', async () => {
  const { upkeep } = browser.manager
  const day = 24 * 60 * 60_000
  const stored = [
    { name: 'agent-main', usedAt: 0 },
    ...['anna', 'boris', 'vera'].map((id) => ({ name: `agent-iso-${id}`, usedAt: Date.now() - day })),
    { name: 'agent-iso-fresh', usedAt: Date.now() - day + 1000 },
  ]
  browser.web.stored = async () => stored
  browser.show('p', 'https://a.example/')
  const tab = tools().openTab('p', 'https://b.example/', { owner: { paneId: 'anna', isolated: true } })!
  await upkeep.purgeIsoPartition('anna')
  expect(browser.erased).toEqual([])
  tools().closeTab('p', tab)
  for (const id of ['anna', 'never-isolated']) await upkeep.purgeIsoPartition(id)
  expect(browser.erased).toEqual(['agent-iso-anna'])

  const panes = [{ id: 'b', browser: { tabs: [{ url: '', agent: { paneId: 'boris' } }] } }, { id: 'anna' }]
  const sweep = () => upkeep.sweepOrphanIsoPartitions({ workspaces: [{ panes }] } as unknown as LoadedState)
  // The human has looked at the tab, and goes on in it without the agent.
  const his = tools().openTab('p', 'https://c.example/', { owner: { paneId: 'vera', isolated: true } })!
  browser.manager.agents.owners.releaseAgentTabs('vera')
  await sweep()
  expect(browser.erased).toEqual(['agent-iso-anna'])
  tools().closeTab('p', his)
  await sweep()
  expect(browser.erased).toEqual(['agent-iso-anna', 'agent-iso-vera'])
})
