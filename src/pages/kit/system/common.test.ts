// @vitest-environment happy-dom

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { type Common, shareValues } from './common.ts'

beforeEach(() => sessionStorage.clear())

function openWindow(name = 'test') {
  const values: Record<string, string> = {}
  let common: Common<string> | undefined
  common = shareValues<string>(name, (key, value) => {
    if (value === undefined) delete values[key]
    else values[key] = value
    // As a store that tells of every change.
    common?.set(key, `${value}, once more`)
  })
  onTestFinished(() => common?.end())
  return {
    values,
    set: (key: string, value: string | undefined) => common?.set(key, value),
    keepNow: () => common?.keepNow(),
    end: () => common?.end(),
  }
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

test('what must outlive the application is there at its next start, as the last window left it', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const profile = new Map<string, string>()
  fakeBridge({
    commonRead: async () => [...profile.values()],
    async commonKeep(_: string, key: string, value: string | null) {
      if (value === null) profile.delete(key)
      else profile.set(key, value)
    },
  })
  const killed = openWindow('typed')
  killed.set('a', 'раз')
  killed.set('b', 'два')
  await vi.advanceTimersByTimeAsync(1000)
  killed.set('b', undefined)
  // The page may crash in the next moment, and what was sent must not come back.
  expect([...profile.keys()]).toEqual(['a'])
  killed.set('c', 'три')
  await vi.advanceTimersByTimeAsync(1000)
  killed.end()
  sessionStorage.clear()
  const next = openWindow('typed')
  await vi.waitFor(() => expect(next.values).toEqual({ a: 'раз', c: 'три' }))
})

test('what found no room in the profile is kept once there is some, unless it has changed since', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const kept: string[] = []
  let isFull = true
  fakeBridge({
    commonRead: async () => [],
    async commonKeep(_: string, _key: string, value: string | null) {
      if (isFull) throw new Error('на диске нет места')
      kept.push(JSON.parse(value ?? '[]')[1].value)
    },
  })
  const page = openWindow('typed')
  page.set('a', 'раз')
  page.set('b', 'старое')
  await vi.advanceTimersByTimeAsync(1000)
  page.set('b', 'новое')
  await vi.advanceTimersByTimeAsync(1000)
  isFull = false
  await vi.advanceTimersByTimeAsync(10_000)
  expect(kept).toEqual(['раз', 'новое'])

  isFull = true
  page.set('a', 'два')
  await vi.advanceTimersByTimeAsync(1000)
  isFull = false
  dispatchEvent(new Event('pagehide'))
  expect(kept.at(-1)).toBe('два')
})

test('a page that is loaded anew writes only what the profile lacks', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const profile = new Map<string, string>()
  const written: string[] = []
  fakeBridge({
    commonRead: async () => [...profile.values()],
    async commonKeep(_: string, key: string, value: string | null) {
      written.push(key)
      profile.set(key, value ?? '')
    },
  })
  const page = openWindow('typed')
  page.set('a', 'раз')
  page.set('b', 'два')
  await vi.advanceTimersByTimeAsync(1000)
  page.end()
  profile.delete('b')
  openWindow('typed')
  await vi.advanceTimersByTimeAsync(1000)
  expect(written).toEqual(['a', 'b', 'b'])
})

test('the profile keeps the newest value, whichever window writes last', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const kept = new Map<string, string>()
  fakeBridge({
    commonRead: async () => [],
    commonKeep: async (_: string, key: string, value: string | null) => void kept.set(key, String(value)),
  })
  const [one, other] = [openWindow('typed'), openWindow('typed')]
  other.set('b', 'раз')
  await vi.advanceTimersByTimeAsync(500)
  one.set('a', 'старое')
  await vi.waitFor(() => expect(other.values.a).toBe('старое'))
  other.set('a', 'новое')
  await vi.waitFor(() => expect(one.values.a).toBe('новое'))
  await vi.advanceTimersByTimeAsync(2000)
  expect(kept.get('a')).toContain('новое')

  // What one window keeps at once, the other has not heard of when its own time to keep comes.
  other.set('a', 'раз')
  await vi.advanceTimersByTimeAsync(850)
  one.set('a', 'два')
  await vi.waitFor(() => expect(other.values.a).toBe('два'))
  one.set('a', 'три')
  one.keepNow()
  await vi.advanceTimersByTimeAsync(1000)
  expect(kept.get('a')).toContain('три')
})
