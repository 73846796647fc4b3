// @vitest-environment happy-dom

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type Common, shareValues } from './common.ts'

beforeEach(() => sessionStorage.clear())

function openWindow() {
  const values: Record<string, string> = {}
  let common: Common<string> | undefined
  common = shareValues<string>('test', (key, value) => {
    if (value === undefined) delete values[key]
    else values[key] = value
    // As a store that tells of every change.
    common?.set(key, `${value}, once more`)
  })
  onTestFinished(() => common?.end())
  return { values, set: (key: string, value: string | undefined) => common?.set(key, value) }
}

test('all windows know what was set last, also one that opens later', async () => {
  const [one, other] = [openWindow(), openWindow()]
  for (const text of ['р', 'ра', 'раз']) one.set('a', text)
  one.set('b', 'два')
  await vi.waitFor(() => expect(other.values).toEqual({ a: 'раз', b: 'два' }))
  other.set('a', 'три')
  other.set('b', undefined)
  await vi.waitFor(() => expect(one.values).toEqual({ a: 'три' }))
  const late = openWindow()
  await vi.waitFor(() => expect(late.values).toEqual({ a: 'три' }))
})

test('a page that is loaded anew goes on alone', () => {
  openWindow().set('a', 'раз')
  dispatchEvent(new Event('pagehide'))
  expect(openWindow().values).toEqual({ a: 'раз' })
})

test('a page that has crashed goes on with what it knew last, not with what it left when it was loaded anew', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  openWindow().set('a', 'раз')
  dispatchEvent(new Event('pagehide'))
  const page = openWindow()
  page.set('b', 'два')
  page.set('a', undefined)
  vi.advanceTimersByTime(1000)
  expect(openWindow().values).toEqual({ b: 'два' })
  page.set('b', 'три')
  vi.advanceTimersByTime(1000)
  expect(openWindow().values).toEqual({ b: 'три' })
})
