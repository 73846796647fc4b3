import { expect, test, vi } from 'vitest'
import type { WebView, WebViewEvents } from '#desktop'
import { createEvents } from '#shared/base'
import { arriveAt } from './arrivals.ts'

function startLoad(url: string) {
  const { on, emit } = createEvents<WebViewEvents>('view')
  const view = { on, load: vi.fn(), url: () => 'https://a.example/старая?x=1' } as unknown as WebView
  const there = vi.fn()
  const arriving = arriveAt(view, url).then(there)
  /** Answers whether the agent has been told that it is there. */
  const told = async <Event extends keyof WebViewEvents>(event: Event, ...details: WebViewEvents[Event]) => {
    emit(event, ...details)
    await new Promise(setImmediate)
    return there.mock.calls.length > 0
  }
  return { arriving, told }
}

test('what the page before still does is not taken for the arrival of the next one', async () => {
  const { arriving, told } = startLoad('https://a.example/новая')
  expect(await told('navigated', { sameDocument: true })).toBe(false)
  expect(await told('loadStop')).toBe(false)
  // The load of that page may end only now.
  expect(await told('navigated', { sameDocument: false })).toBe(false)
  expect(await told('loadStop')).toBe(false)
  expect(await told('navigationStart', 'https://a.example/новая')).toBe(false)
  expect(await told('navigated', { sameDocument: false, overtaken: true })).toBe(false)
  expect(await told('loadStop')).toBe(false)
  expect(await told('navigated', { sameDocument: false })).toBe(false)
  expect(await told('navigated', { sameDocument: true })).toBe(false)
  expect(await told('loadStop')).toBe(true)
  await arriving
})

test('another place in the same page is reached at once', async () => {
  const { told } = startLoad('https://a.example/старая?x=1#часть')
  expect(await told('navigated', { sameDocument: true })).toBe(true)
})
