import { expect, it } from 'vitest'
import { resizeRect } from './canvas-window.ts'
import { collectResizers, computeRects, findCorners, paneInPlaceOf, resizeSplit } from './split-geometry.ts'
import { appendPane, type DropPlace, movePane, removePaneFromLayout, splitPaneEven } from './split-tree.ts'
import { grid, leaf, picture, row } from './testing.ts'

const sizesOf = (tree: ReturnType<typeof removePaneFromLayout>) => (tree?.type === 'split' ? tree.sizes : undefined)

it('adds a pane beside another without disturbing the rest', () => {
  expect(splitPaneEven(leaf('a'), 'a', 'n', 'row', true)).toMatchObject({
    direction: 'row',
    sizes: [0.5, 0.5],
    children: [leaf('n'), leaf('a')],
  })
  const ab = row('r', [leaf('a'), leaf('b')], [0.2, 0.8])
  const third = splitPaneEven(ab, 'a', 'n', 'row')
  expect(picture(third)).toBe('anb')
  for (const [i, size] of [2 / 15, 1 / 3, 8 / 15].entries()) expect(sizesOf(third)?.[i]).toBeCloseTo(size)
  const below = splitPaneEven(ab, 'a', 'n', 'column')
  expect(picture(below)).toBe('(a/n)b')
  expect(sizesOf(below)).toEqual([0.2, 0.8])
  expect(splitPaneEven(ab, 'x', 'n', 'row')).toBe(ab)
  expect(picture(appendPane(grid('a/b'), 'n', 'row'))).toBe('(a/b)n')
})

it.each([
  ['abc/def/ghi', 'g', 'abc/def/hi', 'h'],
  ['abc/def/ghi', 'i', 'abc/def/gh', 'h'],
  ['ab', 'a', 'b', 'b'],
])('from %s, the place of %s goes over in %s to %s', (before, closed, after, heir) => {
  expect(paneInPlaceOf(closed, grid(before), grid(after))).toBe(heir)
})

it('removes panes and closes up', () => {
  expect(removePaneFromLayout(grid('ab'), 'a')).toEqual(leaf('b'))
  expect(removePaneFromLayout(leaf('a'), 'a')).toBeNull()
  const rest = removePaneFromLayout(row('r', [leaf('a'), leaf('b'), leaf('c')], [0.25, 0.25, 0.5]), 'a')
  expect(sizesOf(rest)).toEqual([1 / 3, 2 / 3])
})

it.each<[string, string, string, DropPlace, string]>([
  ['ab/cd', 'c', 'b', 'right', 'abc/d'],
  ['ab/cd', 'c', 'b', 'bottom', 'a(b/c)/d'],
  ['ab/cd', 'a', 'd', 'top', 'b/c(a/d)'],
  ['ab/cd', 'a', 'd', 'middle', 'db/ca'],
  ['ab', 'a', 'b', 'left', 'ab'],
])('in %s, %s on %s at its %s gives %s', (before, id, target, place, after) => {
  expect(picture(movePane(grid(before), id, target, place))).toBe(after)
})

it('stays as it is when a pane is moved onto itself, or one of the two is gone', () => {
  const tree = grid('ab')
  for (const target of ['a', 'gone']) expect(movePane(tree, 'a', target, 'top')).toBe(tree)
})

it('lays a tree out in whole pixels without drift', () => {
  const thirds = computeRects(grid('abc'), 1000, 500, 10)
  expect(thirds.panes.map(({ x, w }) => [x, w])).toEqual([
    [0, 327],
    [337, 326],
    [673, 327],
  ])
  expect(thirds.resizers.map(({ x }) => x)).toEqual([327, 663])

  const four = computeRects(grid('ab/cd'), 1000, 600, 10)
  expect(four.panes).toEqual([
    { paneId: 'a', x: 0, y: 0, w: 495, h: 295 },
    { paneId: 'b', x: 505, y: 0, w: 495, h: 295 },
    { paneId: 'c', x: 0, y: 305, w: 495, h: 295 },
    { paneId: 'd', x: 505, y: 305, w: 495, h: 295 },
  ])
  expect(four.resizers.map(({ id, x, y, w, h }) => [id, x, y, w, h])).toEqual([
    ['r0:0', 495, 0, 10, 295],
    ['c:0', 0, 295, 1000, 10],
    ['r1:0', 495, 305, 10, 295],
  ])
  expect(collectResizers(grid('ab/cd')).map(({ id }) => id)).toEqual(['c:0', 'r0:0', 'r1:0'])
  expect(computeRects(grid('ab'), 0, 600, 10)).toEqual({ panes: [], resizers: [] })

  const strips = four.resizers.map(({ axis, x, y, w, h }) => ({ axis, left: x, top: y, right: x + w, bottom: y + h }))
  expect(findCorners(strips)).toEqual([{ x: 500, y: 300, strips: [0, 1, 2] }])
  const passing = [strips[0]!, { axis: 'y' as const, left: 509, top: 100, right: 900, bottom: 110 }]
  expect(findCorners(passing)).toEqual([])
})

it.each([
  [[0.5, 0.3, 0.2], 0, 0.4, 0.1, [0.8, 0.1, 0.1]],
  [[0.5, 0.5], 0, -0.7, 0.1, [0.9, 0.1].toReversed()],
  [[0.5, 0.05, 0.45], 0, 0.2, 0.1, [0.7, 0.05, 0.25]],
  [[0.5, 0.5], 1, 0.2, 0.1, [0.5, 0.5]],
  [[0.5, 0.5], 0, Number.NaN, 0.1, [0.5, 0.5]],
])('resizes %j at bar %i by %d', (sizes, index, delta, least, expected) => {
  const next = resizeSplit(sizes, index, delta, least)
  expected.forEach((size, i) => {
    expect(next[i]).toBeCloseTo(size, 10)
  })
})

it('resizes a canvas window by its handles', () => {
  const o = { x: 10, y: 20, w: 300, h: 200 }
  expect(resizeRect('nw', o, -50, -50)).toEqual({ x: -40, y: 0, w: 350, h: 220 })
  expect(resizeRect('se', o, -1000, -1000)).toEqual({ x: 10, y: 20, w: 56, h: 36 })
})
