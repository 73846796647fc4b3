import { expect, it } from 'vitest'
import { panesCounted } from '#pages/kit/format'
import { collectPaneIds } from '#pages/model/layout'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { PaneGeom } from '#shared/window/state'
import { shownGeom } from '../canvas/shown-geom.ts'
import { autoItems, manualItems, manualTree, type ShownItem, tiledGeoms, topItem } from './items.ts'

const geom = (x: number, y: number, z = 1): PaneGeom => ({ x, y, w: 200, h: 100, z })
const home = workspace('w', [pane('a'), pane('b'), pane('c')])
const item = (id: string, at: PaneGeom): ShownItem => ({ workspace: home, pane: pane(id), geom: at })

it('skips panes that this window does not show', () => {
  const items = ['a', 'gone', 'b'].map((paneId) => ({ workspaceId: 'w', paneId, geom: geom(0, 0) }))
  const elsewhere = { workspaceId: 'other', paneId: 'c', geom: geom(0, 0) }
  expect(manualItems([...items, elsewhere], [home]).map((one) => one.pane.id)).toEqual(['a', 'b'])
  expect(autoItems(['c', 'gone', 'a'], [home]).map((one) => one.pane.id)).toEqual(['c', 'a'])
})

it('takes the last of the windows in front for the active one', () => {
  const items = [item('a', geom(0, 0, 3)), item('b', geom(0, 0, 3)), item('c', geom(0, 0, 1))]
  expect([topItem(items)?.pane.id, topItem([])]).toEqual(['b', undefined])
})

it('keeps the tree of the panes that stay', () => {
  const saved = manualTree(null, ['a', 'b'])
  expect(manualTree(saved, ['a', 'b'])).toBe(saved)
  expect(collectPaneIds(manualTree(saved, ['b', 'c'])).sort()).toEqual(['b', 'c'])
  expect(manualTree(saved, [])).toBeNull()
})

it('tiles windows in the order in which they are read', () => {
  const middleAt = (x: number, y: number): PaneGeom => geom(x - 100, y - 50)
  const tiles = tiledGeoms(
    [item('right', middleAt(700, 100)), item('left', middleAt(100, 140)), item('low', middleAt(400, 300))],
    { width: 1620, height: 920 },
  )
  expect([...tiles.keys()]).toEqual(['left', 'right', 'low'])
  expect(tiles.get('left')).toMatchObject({ x: 10, y: 10 })
  const right = tiles.get('right')!
  expect(right.x + right.w).toBe(1610)
})

it.each([
  [1, '1 панель'],
  [3, '3 панели'],
  [11, '11 панелей'],
  [12, '12 панелей'],
  [21, '21 панель'],
  [22, '22 панели'],
])('counts %i panes', (count, text) => {
  expect(panesCounted(count)).toBe(text)
})

it('shows a window within a smaller canvas and leaves its record alone', () => {
  const far = geom(2000, 900)
  expect([shownGeom(far, undefined), shownGeom(far, { width: 4000, height: 2000 })]).toEqual([far, far])
  const shown = shownGeom(far, { width: 800, height: 600 })
  expect([shown.x < 800, shown.y < 600, shown.w]).toEqual([true, true, 200])
})
