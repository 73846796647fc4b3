import { expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import type { PaneMedia } from '#shared/window/state'
import { mediaSrc, mergeMedia, readMedia, removeMedia, selectMedia } from './media-list.ts'

const items = (names: string) => [...names].map((path) => ({ path }))
const list = (names: string, index: number): PaneMedia => ({ items: items(names), index })

test.each<[string, () => PaneMedia, PaneMedia]>([
  ['the first newcomer is shown', () => mergeMedia(list('ab', 0), items('cac')), list('abc', 2)],
  ['nothing new keeps the choice', () => mergeMedia(list('ab', 1), []), list('ab', 1)],
  ['a stored index is not trusted', () => readMedia(list('ab', 7)), list('ab', 1)],
  ['stepping wraps around', () => selectMedia(list('abc', 0), -1), list('abc', 2)],
  ['removing an earlier one keeps the shown file', () => removeMedia(list('abc', 1), 0), list('bc', 0)],
  ['removing the last shows the one before', () => removeMedia(list('abc', 2), 2), list('ab', 1)],
  ['removing the only one', () => removeMedia(list('a', 0), 0), list('', 0)],
])('%s', (_, change, expected) => {
  expect(change()).toEqual(expected)
})

test('the 201st file pushes out the oldest', () => {
  const full = { items: Array.from({ length: 200 }, (_, at) => ({ path: `/${at}.png` })), index: 0 }
  const merged = mergeMedia(full, [{ path: '/new.png' }])
  expect([merged.items.length, merged.index, merged.items[0]?.path]).toEqual([200, 199, '/1.png'])
})

test.each([
  ['win32', [{ path: 'c:/A.png', mtimeMs: 2, fromPaneId: 'p' }]],
  ['linux', [{ mtimeMs: 1 }, { mtimeMs: 2 }]],
])('on %s the case of a path decides as the system does', (platform, expected) => {
  fakeBridge({ platform })
  const present = { items: [{ path: 'C:\\a.png', mtimeMs: 1, fromPaneId: 'p' }], index: 0 }
  expect(mergeMedia(present, [{ path: 'c:/A.png', mtimeMs: 2 }]).items).toMatchObject(expected)
})

test('an address holds the version, and no character of the name means anything in it', () => {
  expect(mediaSrc('C:\\a #1?.png', 1.6)).toBe('/.file/C:/a%20%231%3F.png?v=2')
})
