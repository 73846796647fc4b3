import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop } from '#desktop'
import { applyVisible } from './placing.ts'
import { makePane, makeTab } from './records.ts'
import { createReports } from './reports.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A pane with one tab in a window, which learns of it through `reports` alone. */
function shownPane() {
  const owner = createMemoryDesktop().windows.create({ title: '', width: 800, height: 600, backgroundColor: '' })
  owner.show()
  const send = vi.spyOn(owner.page, 'send')
  const pane = Object.assign(makePane('p', 'main', true), { owner, tabs: [makeTab('https://a.example/')] })
  pane.subscribers.add(owner.page)
  const sent = (channel: string) => send.mock.calls.filter(([name]) => name === channel)
  return { owner, pane, sent, reports: createReports(new Map([['p', pane]])) }
}

test('the tabs of a page whose title never rests are saved all the same', () => {
  const { pane, sent, reports } = shownPane()
  for (let change = 0; change < 20; change++) {
    reports.schedulePersist(pane)
    vi.advanceTimersByTime(500)
  }
  expect(sent('browser:persist')).toHaveLength(1)
})

test('a page that changes all the time tells its state ten times a second', () => {
  const { pane, sent, reports } = shownPane()
  for (let change = 0; change < 100; change++) {
    reports.broadcast(pane)
    vi.advanceTimersByTime(10)
  }
  expect(sent('browser:state')).toHaveLength(10)
})

test('a notice that comes again after its tab was left stays its full time', () => {
  const { pane, reports } = shownPane()
  for (let showing = 0; showing < 2; showing++) {
    pane.notice = undefined
    reports.showNotice(pane, 'нельзя')
    vi.advanceTimersByTime(3000)
  }
  expect(pane.notice).toBe('нельзя')
  vi.advanceTimersByTime(3000)
  expect(pane.notice).toBeUndefined()
})

test('a notice has its time when the pane is seen', () => {
  const { owner, pane, reports } = shownPane()
  owner.hide()
  reports.showNotice(pane, 'прервалось')
  vi.advanceTimersByTime(60_000)
  owner.show()
  applyVisible(pane)
  vi.advanceTimersByTime(4000)
  expect(pane.notice).toBe('прервалось')
  vi.advanceTimersByTime(1000)
  expect(pane.notice).toBeUndefined()
})
