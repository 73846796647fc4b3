import { beforeEach, expect, test, vi } from 'vitest'
import type { MemoryDesktop, MemoryWindow } from '#desktop'
import { createSettingsInForce } from '#main/base/platform'
import type { FinishNotice } from '#shared/programs/notices'
import { createTestNotices } from './testing.ts'

let desktop: MemoryDesktop
let main: MemoryWindow
let notices: Awaited<ReturnType<typeof createTestNotices>>
let handlers: typeof notices.handlers
const settings = createSettingsInForce()

const open = (title: string) =>
  desktop.windows.create({ title, width: 1000, height: 700, backgroundColor: '#000000' }) as MemoryWindow
const card = (fields?: Partial<FinishNotice>): FinishNotice => ({
  id: 'p1:1',
  paneId: 'p1',
  title: 'Claude',
  workspace: 'api',
  text: 'Готово',
  reason: 'idle',
  sticky: false,
  ts: 1,
  ...fields,
})
const noticeWindow = () => notices.noticeWindow()
const cards = () => notices.cards()

const setDoNotDisturb = (notifyDnd: boolean) => settings.adoptLoaded({ ...settings.current(), notifyDnd })

beforeEach(async () => {
  vi.useFakeTimers()
  setDoNotDisturb(false)
  notices = await createTestNotices(settings, [])
  ;({ desktop, main, handlers } = notices)
  main.hide()
})

test.each<[state: string, notice: Partial<FinishNotice>, shown: number]>([
  ['away', {}, 1],
  ['here', {}, 0],
  ['here', { force: true }, 1],
  ['do not disturb', {}, 0],
  ['do not disturb', { force: true }, 1],
])('while the user is "%s", a notice %j makes %i cards', (state, notice, shown) => {
  if (state === 'here') main.show()
  setDoNotDisturb(state === 'do not disturb')
  handlers['notify:show'](card(notice))
  expect(cards()).toHaveLength(shown)
})

test.each([
  [200, 5000, { x: 1004, y: 864, width: 900, height: 200 }],
  [200.2, 100, { x: 1584, y: 863, width: 320, height: 201 }],
  [5000, 0, { x: 1504, y: 16, width: 400, height: 1048 }],
])('a page of height %f that wants to be %i wide stands in the corner at %j', (height, width, bounds) => {
  handlers['notify:show'](card())
  expect(noticeWindow()?.isVisible()).toBe(false)
  handlers['notify:resize'](height, width)
  expect(noticeWindow()?.isVisible()).toBe(true)
  expect(noticeWindow()?.isFocused()).toBe(false)
  expect(noticeWindow()?.bounds()).toEqual(bounds)
})

test('a page that tells no size is shown all the same, one that told "no cards" stays hidden', () => {
  handlers['notify:show'](card())
  vi.advanceTimersByTime(1499)
  expect(noticeWindow()?.isVisible()).toBe(false)
  vi.advanceTimersByTime(1)
  expect(noticeWindow()?.bounds().height).toBe(150)
  handlers['notify:resize'](0, 400)
  handlers['notify:show'](card())
  handlers['notify:resize'](0, 400)
  vi.advanceTimersByTime(2000)
  expect(noticeWindow()?.isVisible()).toBe(false)
})

test('the focus goes back to where the user came from once the reply is sent', () => {
  const other = open('other')
  handlers['notify:show'](card({ sticky: true }))
  handlers['notify:resize'](200, 400)
  other.show()
  handlers['notify:interactive'](true)
  other.emit('blur')
  // The user clicks in the card again.
  handlers['notify:interactive'](true)
  expect(noticeWindow()?.isFocused()).toBe(true)
  const focus = vi.spyOn(other, 'focus')
  handlers['notify:resize'](0, 400)
  expect(focus).toHaveBeenCalledOnce()
  expect(noticeWindow()?.isVisible()).toBe(false)
})

test('the main window hides the notice when it gets the focus, but no sticky one', () => {
  handlers['notify:show'](card())
  handlers['notify:resize'](100, 400)
  main.show()
  // One of its cards has had its time.
  handlers['notify:resize'](60, 400)
  expect(noticeWindow()?.isVisible()).toBe(false)
  main.hide()
  handlers['notify:show'](card({ sticky: true }))
  // What the page said before the card reached it.
  handlers['notify:resize'](0, 400)
  handlers['notify:resize'](100, 400)
  main.show()
  expect(noticeWindow()?.isVisible()).toBe(true)
  main.hide()
  handlers['notify:resize'](0, 400)
  handlers['notify:show'](card())
  handlers['notify:resize'](100, 400)
  main.show()
  expect(noticeWindow()?.isVisible()).toBe(false)
})

test('cards that stand there go when the user wants none, but not the one in which he writes', () => {
  const show = () => {
    handlers['notify:show'](card({ sticky: true }))
    handlers['notify:resize'](100, 400)
  }
  const save = (change: object) => settings.adoptSaved({ ...settings.current(), ...change })
  save({ notifyOnFinish: true })
  show()
  save({ notifyDnd: true })
  expect(noticeWindow()).toBeUndefined()
  save({ notifyDnd: false })
  show()
  save({ notifyOnFinish: false })
  expect(noticeWindow()).toBeUndefined()
  save({ notifyOnFinish: true })
  show()
  handlers['notify:interactive'](true)
  save({ notifyDnd: true })
  expect(noticeWindow()?.isVisible()).toBe(true)
})

test('a reply that no agent took stays when the user wants no cards, and only the others go', () => {
  settings.adoptSaved({ ...settings.current(), notifyDnd: false })
  handlers['notify:show'](card({ id: 'reply', sticky: true, force: true }))
  handlers['notify:show'](card({ id: 'news', sticky: true }))
  settings.adoptSaved({ ...settings.current(), notifyDnd: true })
  expect(notices.dropped()).toEqual(['news'])
})

test('after a crash of its page the next notice opens a new window; with the main window it goes', () => {
  handlers['notify:show'](card({ sticky: true }))
  noticeWindow()?.page.end()
  expect(noticeWindow()).toBeUndefined()
  handlers['notify:show'](card())
  expect(cards()).toHaveLength(1)
  main.destroy()
  expect(noticeWindow()).toBeUndefined()
})

test('replies reach the pane, links and jumps reach the pages', async () => {
  await handlers['notify:reply']({ paneId: 'p1', text: 'да\nи тесты' })
  await handlers['notify:reply']({ paneId: 'p1', text: ' \n' })
  await handlers['notify:reply']({ paneId: '', text: 'да' })
  expect(notices.submit.mock.calls.map((call) => call.slice(0, 2))).toEqual([['p1', 'да\nи тесты']])

  handlers['notify:link']({ paneId: 'p1', url: `https://a.example/${'x'.repeat(2030)}` })
  handlers['notify:link']({ paneId: 'p1', url: `https://a.example/${'x'.repeat(2031)}` })
  expect(main.isVisible()).toBe(true)
  expect(main.isFocused()).toBe(false)
  handlers['notify:activate']('p1')
  expect(main.isFocused()).toBe(true)
  expect(main.page.sent.filter(([channel]) => channel !== 'ui:scale')).toEqual([
    ['link:open', { paneId: 'p1', url: `https://a.example/${'x'.repeat(2030)}` }],
    ['notify:goto', 'p1'],
  ])
})
