import { expect, it } from 'vitest'
import type { MainCanvasItem, Pane, PaneGeom, Workspace } from '#shared/window/state'
import { moveRect } from './canvas-window.ts'
import { freeRects } from './free-space.ts'
import { autoLayout, groupedOrder, nextSlots, prunePaneMap, recentPanes } from './main-auto.ts'
import { workspaceBlockGeoms, workspaceBlockRect } from './main-blocks.ts'
import { placeCanvasPane } from './placement.ts'
import { grid, picture, row } from './testing.ts'
import { gridGeoms } from './tile-windows.ts'

const box = ({ x, y, w, h }: PaneGeom) => [x, y, w, h]

it('fills a canvas like a page of text, then cascades', () => {
  const windows: PaneGeom[] = []
  for (let i = 0; i < 6; i++) windows.push(placeCanvasPane(windows, null, { width: 1600, height: 900 }))
  expect(windows.map(box)).toEqual([
    [12, 12, 776, 426],
    [812, 12, 776, 426],
    [12, 462, 776, 426],
    [812, 462, 776, 426],
    [48, 48, 776, 426],
    [84, 84, 776, 426],
  ])
  expect(windows.map((geom) => geom.z)).toEqual([1, 2, 3, 4, 5, 6])
})

it.each([
  [2560, 1300, 803, 592],
  [3840, 2000, 744, 476],
  [800, 500, 499, 304],
])('sizes windows on a canvas of %i × %i', (width, height, w, h) => {
  expect(box(placeCanvasPane([], null, { width, height }))).toEqual([12, 12, w, h])
})

it('cuts a large window to the free space beside the anchor', () => {
  const first = { x: 12, y: 12, w: 776, h: 426, z: 1 }
  expect(box(placeCanvasPane([first], { w: 960, h: 640 }, { width: 1600, height: 900 }))).toEqual([812, 12, 776, 640])
})

it('places windows on a canvas without a measured size', () => {
  const first = placeCanvasPane([])
  expect(box(first)).toEqual([40, 40, 803, 592])
  expect(box(placeCanvasPane([first]))).toEqual([40, 656, 803, 592])
})

it('finds every largest free space', () => {
  const area = { x: 0, y: 0, w: 100, h: 100 }
  expect(freeRects(area, [{ x: 40, y: 40, w: 20, h: 20 }])).toEqual([
    { x: 0, y: 0, w: 40, h: 100 },
    { x: 60, y: 0, w: 40, h: 100 },
    { x: 0, y: 0, w: 100, h: 40 },
    { x: 0, y: 60, w: 100, h: 40 },
  ])
  expect(freeRects(area, [{ x: 100, y: 0, w: 20, h: 20 }])).toEqual([area])
})

it('seeds windows without tiles', () => {
  expect(gridGeoms(['a', 'b', 'c'], null, undefined)).toEqual([
    { x: 30, y: 30, w: 580, h: 380, z: 1 },
    { x: 634, y: 30, w: 580, h: 380, z: 2 },
    { x: 30, y: 434, w: 580, h: 380, z: 3 },
  ])
})

it('keeps a moved window within reach', () => {
  const canvas = { width: 1000, height: 600 }
  const o = { x: 100, y: 100, w: 400, h: 300 }
  expect(moveRect(o, 0, 0, canvas)).toEqual(o)
  expect(moveRect(o, -900, -900, canvas)).toMatchObject({ x: -280, y: 0 })
  expect(moveRect(o, 9000, 9000, canvas)).toMatchObject({ x: 880, y: 570 })
})

const item = (x: number, y = x): MainCanvasItem => ({
  workspaceId: 'o',
  paneId: `${x}`,
  geom: { x, y, w: 9, h: 9, z: 1 },
})
const slots = Array.from({ length: 8 }, (_, k) => item(40 + 34 * k))

it.each([
  [[], { width: 1600, height: 900 }, [8, 8, 1584, 884]],
  [[item(1)], { width: 1600, height: 900 }, [40, 40, 1120, 630]],
  [[item(40)], { width: 1600, height: 900 }, [74, 74, 1120, 630]],
  [[...slots, item(5)], { width: 1600, height: 900 }, [74, 74, 1120, 630]],
  [[item(1)], { width: 600, height: 400 }, [40, 40, 520, 360]],
  [[], { width: 400, height: 300 }, [8, 8, 520, 360]],
  [[], undefined, [40, 40, 1168, 768]],
])('gives a workspace its block on the main canvas (case %#)', (items, bounds, expected) => {
  const { x, y, w, h } = workspaceBlockRect(items, bounds)
  expect([x, y, w, h]).toEqual(expected)
})

const pane = (id: string, geom?: PaneGeom): Pane => ({ id, title: id, agent: 'shell', geom })
const workspace = (id: string, panes: string, extra: Partial<Workspace> = {}): Workspace => ({
  id,
  name: id,
  root: '/',
  panes: panes.split(' ').map((name) => pane(name)),
  layout: null,
  createdAt: 1,
  updatedAt: 1,
  ...extra,
})

it('fits a workspace into its block', () => {
  const block = { x: 40, y: 40, w: 1120, h: 630 }
  const free = workspace('W', '', {
    layoutMode: 'canvas',
    panes: [pane('a', { x: 100, y: 50, w: 600, h: 400, z: 5 }), pane('b', { x: 740, y: 50, w: 600, h: 400, z: 2 })],
  })
  expect([...workspaceBlockGeoms(free, block, 10)]).toEqual([
    ['b', { x: 618, y: 174, w: 542, h: 361, z: 11 }],
    ['a', { x: 40, y: 174, w: 542, h: 361, z: 12 }],
  ])
  const incomplete = workspace('W', 'a b', { layout: grid('a') })
  expect([...workspaceBlockGeoms(incomplete, block, 0)].map(([id, geom]) => [id, ...box(geom)])).toEqual([
    ['a', 40, 40, 555, 630],
    ['b', 605, 40, 555, 630],
  ])
})

it('picks the panes used last and keeps their places', () => {
  const A = workspace('A', 'a1 a2')
  const B = workspace('B', 'b1 b2')
  const all = [A, B, workspace('C', 'c1', { archived: true }), workspace('D', 'd1')]
  const used = { a1: 30, a2: 10, b1: 20, b2: 40, c1: 99, d1: 99 }
  const picks = recentPanes(all, ['D'], used, {}, 6)
  expect(picks.map((pick) => pick.paneId)).toEqual(['b2', 'a1', 'b1', 'a2'])
  expect(recentPanes(all, ['D'], used, { b2: 40, a1: 29 }, 2).map((pick) => pick.paneId)).toEqual(['a1', 'b1'])
  expect(groupedOrder(picks, all)).toEqual(['b1', 'b2', 'a1', 'a2'])

  const kept = picks.filter((pick) => pick.paneId !== 'a2')
  expect(nextSlots(['a1', 'x1', 'y1', 'b1'], kept, all)).toEqual(['a1', 'b2', 'b1'])

  const dragged = row('r', [grid('a'), grid('b'), grid('c')], [0.2, 0.3, 0.5])
  const build = (ids: string[]) => grid(ids.join(''))
  const swapped = autoLayout(['a', 'b', 'c'], dragged, ['a', 'd', 'c'], build)
  expect(picture(swapped)).toBe('adc')
  expect(swapped).toMatchObject({ id: 'r', sizes: [0.2, 0.3, 0.5] })
  expect(autoLayout(['a', 'b', 'c'], dragged, ['a', 'b', 'c'], build)).toBe(dragged)
  expect(picture(autoLayout(['a', 'b', 'c'], dragged, [...'abcd'], build))).toBe('abcd')

  const marks = { a1: 5, gone: 5, a2: 0, b1: -1, b2: '7' as unknown as number }
  expect(prunePaneMap(marks, all)).toEqual({ a1: 5 })
})
