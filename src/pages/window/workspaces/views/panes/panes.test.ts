import { expect, it } from 'vitest'
import { relativeFolder } from '#pages/kit/format'
import type { LayoutNode } from '#shared/window/state'
import { neighbourAt } from './neighbour.ts'

const leaf = (paneId: string): LayoutNode => ({ type: 'pane', paneId })
const split = (direction: 'row' | 'column', sizes: number[], ...children: LayoutNode[]): LayoutNode => ({
  type: 'split',
  id: children.map((child) => (child.type === 'pane' ? child.paneId : child.id)).join(''),
  direction,
  sizes,
  children,
})

it.each([
  ['a', 'right', 'b'],
  ['a', 'bottom', 'c'],
  ['b', 'bottom', 'd'],
  ['b', 'left', 'a'],
  ['d', 'top', 'b'],
  ['c', 'top', 'a'],
  ['a', 'left', undefined],
  ['gone', 'left', undefined],
] as const)('%s has on its %s side %s', (id, side, neighbour) => {
  const tree = split(
    'column',
    [0.5, 0.5],
    split('row', [0.6, 0.4], leaf('a'), leaf('b')),
    split('row', [0.5, 0.5], leaf('c'), leaf('d')),
  )
  expect(neighbourAt(tree, id, side)).toBe(neighbour)
})

it.each([
  [undefined, '/home/me/shop', 'shop'],
  ['/home/me/shop/', '/home/me/Shop', 'Shop'],
  ['/home/me/shop/src/Api', '/home/me/shop', 'src/Api'],
  ['C:\\work\\shop\\web', 'c:/work/shop/', 'web'],
  ['/home/me/shop-old/a', '/home/me/shop', 'shop-old/a'],
  ['/', '/home/me/shop', ''],
])('%s in %s is %s', (cwd, root, text) => {
  expect(relativeFolder(cwd, root)).toBe(text)
})
