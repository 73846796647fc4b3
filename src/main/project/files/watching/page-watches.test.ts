import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PageEvents } from '#desktop'
import { createEvents } from '#shared/base'
import type { FsChange } from '#shared/project/files'
import { createPageWatches } from './page-watches.ts'
import type { TreeListener } from './tree-watcher.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp() {
  const open = new Set<TreeListener>()
  const watches = createPageWatches((_, listener) => {
    open.add(listener)
    return { ready: Promise.resolve(), close: () => open.delete(listener) }
  })
  const change = (...names: string[]) => {
    for (const listener of open) names.forEach(listener.changed)
  }
  return { ...watches, open, change }
}

function fakePage() {
  const heard: string[][] = []
  const send = (_: string, ...payload: unknown[]) => void heard.push((payload[0] as FsChange).paths)
  return { ...createEvents<PageEvents>('page'), send, heard }
}

test('changes come in batches whose time later ones do not extend', async () => {
  const { watch, change } = setUp()
  const page = fakePage()
  await watch('/w/', page)
  change('a', 'b')
  vi.advanceTimersByTime(299)
  change('a', '')
  vi.advanceTimersByTime(1)
  change(...Array.from({ length: 6000 }, (_, at) => `${at}`))
  vi.advanceTimersByTime(300)
  const [first, flood] = page.heard
  expect(first).toEqual(['/w/a', '/w/b', '/w'])
  expect([flood?.length, flood?.at(-1)]).toEqual([5001, '/w'])
})

test('pages share one watcher, and each can end only its own watches', async () => {
  const { watch, unwatch, change, open } = setUp()
  const [staying, reloaded, leaving] = [fakePage(), fakePage(), fakePage()]
  for (const page of [staying, reloaded, reloaded, leaving]) await watch('/w', page)
  for (const _ of [1, 2]) unwatch('/w', leaving)
  staying.emit('navigated', { sameDocument: true })
  reloaded.emit('navigated', { sameDocument: false })
  change('a')
  vi.advanceTimersByTime(300)
  expect([open.size, staying.heard, reloaded.heard, leaving.heard]).toEqual([1, [['/w/a']], [], []])
  staying.emit('destroyed')
  expect(open.size).toBe(0)
})

test('a root that was lost is watched again, and anything in it may have changed', async () => {
  const { watch, open } = setUp()
  const page = fakePage()
  await watch('/w', page)
  for (const listener of open) listener.lost()
  await vi.runAllTimersAsync()
  expect([open.size, page.heard]).toEqual([1, [['/w']]])
})
