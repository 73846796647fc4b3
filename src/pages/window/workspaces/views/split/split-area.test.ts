// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { discreteRelayoutRecent } from '#pages/model/layout'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { LayoutNode, SavedState } from '#shared/window/state'
import { flipFrames } from '../motion/flip.ts'
import { SplitArea, type SplitInput } from './split-area.ts'

const leaf = (paneId: string): LayoutNode => ({ type: 'pane', paneId })
const split = (id: string, direction: 'row' | 'column', ...children: LayoutNode[]): LayoutNode => ({
  type: 'split',
  id,
  direction,
  sizes: children.map(() => 1 / children.length),
  children,
})
const GRID = split(
  'rows',
  'column',
  split('top', 'row', leaf('a'), leaf('b')),
  split('low', 'row', leaf('c'), leaf('d')),
)

const saves: SavedState[] = []
const played: [string, Keyframe[]][] = []

function areaOf(width: number, height: number, ids: string[], bars: string[] = []) {
  const root = document.createElement('div')
  Object.defineProperty(root, 'clientWidth', { value: width })
  Object.defineProperty(root, 'clientHeight', { value: height })
  const area = new SplitArea({ current: root })
  const element = (name: string) => {
    const box = document.createElement('div')
    box.animate = vi.fn((frames) => {
      played.push([name, frames as Keyframe[]])
      return {} as Animation
    })
    box.getAnimations = () => []
    root.append(box)
    return box
  }
  for (const id of ids) area.cells.set(id, element(id))
  for (const id of bars) area.bars.set(id, element(id))
  const boxOf = (box: HTMLElement | undefined) =>
    box && [box.style.left, box.style.top, box.style.width, box.style.height].map((value) => Number.parseInt(value, 10))
  return { area, root, cell: (id: string) => boxOf(area.cells.get(id)), bar: (id: string) => boxOf(area.bars.get(id)) }
}

const show = (area: SplitArea, tree: LayoutNode, more: Partial<SplitInput> = {}) =>
  area.show({ workspaceId: 'w', tree, maximized: undefined, native: [], ...more })

const layout = () => useStore.getState().workspaces[0]?.layout

afterEach(() => vi.useRealTimers())
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['performance'] })
  saves.length = 0
  played.length = 0
  fakeBridge({ saveState: async (state) => void saves.push(structuredClone(state)) })
  useStore.setState({
    loaded: true,
    workspaces: [
      workspace(
        'w',
        ['a', 'b', 'c', 'd'].map((id) => pane(id)),
        { layout: GRID },
      ),
    ],
  })
})

it('puts four panes into an even grid to the pixel, bars in the gaps', () => {
  const { area, cell, bar } = areaOf(1600, 900, ['a', 'b', 'c', 'd'], ['rows:0', 'top:0'])
  show(area, GRID)
  expect(['a', 'b', 'c', 'd'].map(cell)).toEqual([
    [0, 0, 795, 445],
    [805, 0, 795, 445],
    [0, 455, 795, 445],
    [805, 455, 795, 445],
  ])
  expect([bar('rows:0'), bar('top:0')]).toEqual([
    [0, 445, 1600, 10],
    [795, 0, 10, 445],
  ])
})

it('drags a bar without the store, back to the start without a trace, and saves once', () => {
  const { area, cell } = areaOf(1600, 900, ['a', 'b', 'c', 'd'], ['top:0'])
  show(area, GRID)
  const move = area.takeBar('top:0', 800)!
  move(-5000)
  expect(cell('a')?.[2]).toBe(194)
  move(800)
  expect(cell('a')?.[2]).toBe(795)
  move(600)
  expect([cell('a')?.[2], cell('c')?.[2], layout() === GRID, saves.length]).toEqual([595, 795, true, 0])
  area.releaseBars()
  expect(saves).toHaveLength(1)
  expect(cell('a')?.[2]).toBe(595)
  show(area, layout()!)
  expect([cell('a')?.[2], played]).toEqual([595, []])
})

it('lets go of a bar when somebody else changes the panes', () => {
  const { area, cell } = areaOf(1600, 900, ['a', 'b', 'c', 'd', 'e'], ['top:0'])
  show(area, GRID)
  const move = area.takeBar('top:0', 800)!
  move(600)
  const changed = split('other', 'row', leaf('a'), leaf('e'))
  show(area, changed)
  move(500)
  area.releaseBars()
  expect([cell('a'), cell('e')]).toEqual([
    [0, 0, 795, 900],
    [805, 0, 795, 900],
  ])
  expect([saves.length, layout() === GRID]).toEqual([0, true])
})

it('hands every step to a host that owns the tree, for each split of a corner', () => {
  const { area } = areaOf(1600, 900, ['a', 'b', 'c', 'd'])
  const onSizes = vi.fn()
  show(area, GRID, { onSizes })
  const moves = [area.takeBar('top:0', 800), area.takeBar('rows:0', 450)]
  for (const move of moves) move?.(500)
  expect(onSizes.mock.calls.map(([id]) => id)).toEqual(['top', 'rows'])
  area.releaseBars()
  expect([saves.length, layout() === GRID]).toEqual([1, true])
})

it('has no bar to take where there is no room', () => {
  const { area } = areaOf(10, 900, ['a', 'b'])
  show(area, split('s', 'row', leaf('a'), leaf('b')))
  expect([area.takeBar('s:0', 0), area.takeBar('unknown', 0)]).toEqual([undefined, undefined])
})

it('moves what stays, fades in what comes and out what goes, but never a native view', () => {
  const { area, root } = areaOf(1600, 900, ['a', 'b', 'c', 'd'])
  const three = split('s', 'row', leaf('a'), leaf('b'), leaf('c'))
  show(area, three, { native: ['b'] })
  expect([played, discreteRelayoutRecent()]).toEqual([[], true])
  const insert = vi.spyOn(root, 'prepend')
  show(area, split('s', 'row', leaf('a'), leaf('d')))
  expect(played.map(([id, frames]) => [id, 'opacity' in frames[0]!])).toEqual([
    ['a', false],
    ['d', true],
  ])
  expect(insert).toHaveBeenCalledTimes(1)
})

it('keeps the places of the neighbours under a maximised pane', () => {
  const { area, cell } = areaOf(1600, 900, ['a', 'b', 'c', 'd'])
  show(area, GRID)
  show(area, GRID, { maximized: 'd' })
  expect([cell('d'), cell('a')]).toEqual([
    [0, 0, 100, 100],
    [0, 0, 795, 445],
  ])
  expect(played.map(([id]) => id)).toEqual(['d'])
})

it('shows a grown box from its old size on', () => {
  const from = { x: 10, y: 20, w: 100, h: 50 }
  expect(flipFrames(from, { x: 0, y: 0, w: 300, h: 40 })?.[0]).toEqual({
    transform: 'translate(10px, 20px)',
    clipPath: 'inset(0 200px 0px 0)',
  })
  expect(flipFrames(from, { ...from, x: 0 })?.[0]).toEqual({ transform: 'translate(10px, 0px)' })
  expect([flipFrames(from, from), flipFrames(from, { ...from, w: 0 })]).toEqual([undefined, undefined])
})
