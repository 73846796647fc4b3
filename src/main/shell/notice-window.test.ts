import { beforeEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop, type DesktopWindow, type MemoryDesktop, type MemoryWindow } from '#desktop'
import { createNoticeWindow, type NoticeWindow, type ShownNotice } from './notice-window.ts'
import { createPages } from './pages.ts'
import { noticeRequests } from './requests/notices.ts'
import type { Services } from './services.ts'
import type { AppWindows } from './windows.ts'

let desktop: MemoryDesktop
let main: MemoryWindow
let notices: NoticeWindow
let handlers: ReturnType<typeof noticeRequests>
let doNotDisturb: boolean
const replyToAgent = vi.fn()

const open = (title: string) =>
  desktop.windows.create({ title, width: 1000, height: 700, backgroundColor: '#000000' }) as MemoryWindow
const noticeWindow = () => (desktop.windows.list() as MemoryWindow[]).find(({ options }) => options.floating)
const cards = () => noticeWindow()?.page.sent.filter(([channel]) => channel === 'notify:add') ?? []

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  doNotDisturb = false
  desktop = createMemoryDesktop()
  main = open('main')
  const pages = createPages({
    windows: desktop.windows,
    hotfix: { folder: () => undefined } as never,
    openExternalSafe: () => {},
  })
  const windows = {
    main: () => main,
    onMainCreated: (listener: (window: DesktopWindow) => void) => listener(main),
  } as unknown as AppWindows
  notices = createNoticeWindow({
    host: desktop.windows,
    displays: desktop.displays,
    pages,
    windows,
    doNotDisturb: () => doNotDisturb,
  })
  handlers = noticeRequests({ notices, windows, pages, replyToAgent } as unknown as Services)
  pages.load(main)
})

test.each<[state: string, notice: ShownNotice, shown: number]>([
  ['away', {}, 1],
  ['here', {}, 0],
  ['here', { force: true }, 1],
  ['do not disturb', {}, 0],
  ['do not disturb', { force: true }, 1],
])('while the user is "%s", a notice %j makes %i cards', (state, notice, shown) => {
  if (state === 'here') main.show()
  doNotDisturb = state === 'do not disturb'
  handlers['notify:show']([notice])
  expect(cards()).toHaveLength(shown)
})

test.each([
  [200, 5000, { x: 1004, y: 864, width: 900, height: 200 }],
  [200.2, 100, { x: 1584, y: 863, width: 320, height: 201 }],
  [5000, 0, { x: 1504, y: 16, width: 400, height: 1048 }],
])('a page of height %f that wants to be %i wide stands in the corner at %j', (height, width, bounds) => {
  notices.showFinishNotice({})
  expect(noticeWindow()?.isVisible()).toBe(false)
  handlers['notify:resize']([height, width])
  expect(noticeWindow()?.isVisible()).toBe(true)
  expect(noticeWindow()?.isFocused()).toBe(false)
  expect(noticeWindow()?.bounds()).toEqual(bounds)
})

test('a page that tells no size is shown all the same, one that told "no cards" stays hidden', () => {
  notices.showFinishNotice({})
  vi.advanceTimersByTime(1499)
  expect(noticeWindow()?.isVisible()).toBe(false)
  vi.advanceTimersByTime(1)
  expect(noticeWindow()?.bounds().height).toBe(150)
  notices.resizeNotify(0, 400)
  notices.showFinishNotice({})
  notices.resizeNotify(0, 400)
  vi.advanceTimersByTime(2000)
  expect(noticeWindow()?.isVisible()).toBe(false)
})

test('the focus goes back to where the user came from once the reply is sent', () => {
  const other = open('other')
  notices.showFinishNotice({ sticky: true })
  notices.resizeNotify(200, 400)
  other.show()
  handlers['notify:interactive']([true])
  other.emit('blur')
  // The user clicks in the card again.
  handlers['notify:interactive']([true])
  expect(noticeWindow()?.isFocused()).toBe(true)
  const focus = vi.spyOn(other, 'focus')
  notices.resizeNotify(0, 400)
  expect(focus).toHaveBeenCalledOnce()
  expect(noticeWindow()?.isVisible()).toBe(false)
})

test('the main window hides the notice when it gets the focus, but no sticky one', () => {
  notices.showFinishNotice({})
  notices.resizeNotify(100, 400)
  main.show()
  expect(noticeWindow()?.isVisible()).toBe(false)
  main.hide()
  notices.showFinishNotice({ sticky: true })
  // What the page said before the card reached it.
  notices.resizeNotify(0, 400)
  notices.resizeNotify(100, 400)
  main.show()
  expect(noticeWindow()?.isVisible()).toBe(true)
  main.hide()
  notices.resizeNotify(0, 400)
  notices.showFinishNotice({})
  notices.resizeNotify(100, 400)
  main.show()
  expect(noticeWindow()?.isVisible()).toBe(false)
})

test('after a crash of its page the next notice opens a new window; with the main window it goes', () => {
  notices.showFinishNotice({ sticky: true })
  noticeWindow()?.page.end()
  expect(noticeWindow()).toBeUndefined()
  notices.showFinishNotice({})
  expect(cards()).toHaveLength(1)
  main.destroy()
  expect(noticeWindow()).toBeUndefined()
})

test('replies reach the pane, links and jumps reach the pages', () => {
  handlers['notify:reply']([{ paneId: 'p1', text: 'да\nи тесты' }])
  handlers['notify:reply']([{ paneId: 'p1', text: ' \n' }])
  handlers['notify:reply']([{ paneId: '', text: 'да' }])
  expect(replyToAgent.mock.calls).toEqual([['p1', 'да\nи тесты']])

  handlers['notify:link']([{ paneId: 'p1', url: ` https://a.example/${'x'.repeat(2030)} ` }])
  handlers['notify:link']([{ paneId: 'p1', url: `https://a.example/${'x'.repeat(2031)}` }])
  expect(main.isVisible()).toBe(true)
  expect(main.isFocused()).toBe(false)
  handlers['notify:activate'](['p1'])
  expect(main.isFocused()).toBe(true)
  expect(main.page.sent).toEqual([
    ['link:open', { paneId: 'p1', url: `https://a.example/${'x'.repeat(2030)}` }],
    ['notify:goto', 'p1'],
  ])
})
