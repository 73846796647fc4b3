// @vitest-environment happy-dom

import { renderHook } from '@testing-library/react'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { FsEntry } from '#shared/project/files'
import { type Levels, toggled, treeRows } from './tree-rows.ts'
import { useAsking } from './use-asking.ts'

const dir = (path: string): FsEntry => ({ name: path, path, kind: 'dir' })

test('closing a folder forgets what was open below it, and nothing beside it', () => {
  const levels: Levels = new Map([
    ['/w', { entries: [dir('/w/a'), dir('/w/ab')] }],
    ['/w/a', { entries: [dir('/w/a/in')], error: 'нет доступа' }],
    ['/w/a/in', {}],
    ['/w/ab', {}],
  ])
  expect(treeRows(levels, '/w').map((row) => [row.depth, 'error' in row ? row.error : row.entry.path])).toEqual([
    [0, '/w/a'],
    [1, 'нет доступа'],
    [1, '/w/a/in'],
    [0, '/w/ab'],
  ])
  expect([...toggled(levels, '/w/a').keys()]).toEqual(['/w', '/w/ab'])
})

test('a draft stays within reach when its file is hidden, deleted or moved away with its folder', () => {
  const levels: Levels = new Map([
    ['/w/', { entries: [dir('/w/a'), dir('/w/shut')].map((entry) => ({ ...entry, name: entry.path.slice(3) })) }],
    ['/w/a', { entries: [{ name: 'there', path: '/w/a/there', kind: 'file' }] }],
  ])
  const drafts = ['', '/w/.env', '/w/gone/old.ts', '/w/a/there', '/w/a/gone', '/w/shut/unseen', '/wide/other']
  expect(treeRows(levels, '/w/', { drafts }).map((row) => 'entry' in row && row.entry.name)).toEqual([
    '.env',
    'gone/old.ts',
    'a',
    'gone',
    'there',
    'shut',
  ])
})

test('steady changes neither pile questions up nor starve the answers; another question drops them', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const slow = (value: string) => vi.fn(() => new Promise((resolve) => setTimeout(resolve, 1000, value)))
  const ask = slow('first')
  const onAnswer = vi.fn()
  const { rerender } = renderHook((props) => useAsking(props.ask, props.revision, onAnswer), {
    initialProps: { ask, revision: 0 },
  })
  // An agent writes for half a minute.
  for (let revision = 1; revision <= 100; revision++) {
    await vi.advanceTimersByTimeAsync(300)
    rerender({ ask, revision })
  }
  expect([ask.mock.calls.length, onAnswer.mock.calls.length]).toEqual([4, 3])
  rerender({ ask: slow('second'), revision: 100 })
  await vi.runAllTimersAsync()
  const first = { value: 'first' }
  expect(onAnswer.mock.calls.flat()).toEqual([first, first, first, { value: 'second' }])
})

test('a disk that gave no answer for long is soon asked again', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const ask = vi.fn(() => new Promise((resolve) => setTimeout(resolve, 600_000)))
  const onAnswer = vi.fn()
  const { rerender } = renderHook(({ revision }) => useAsking(ask, revision, onAnswer), {
    initialProps: { revision: 0 },
  })
  await vi.advanceTimersByTimeAsync(600_000)
  rerender({ revision: 1 })
  await vi.advanceTimersByTimeAsync(15_000)
  expect(ask).toHaveBeenCalledTimes(2)
})
