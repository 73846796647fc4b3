// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { collectPaneIds } from '#pages/model/layout'
import { openWindow, pane, workspace } from './testing.ts'

const at = (id: string, x: number, y: number, z = 1) => pane(id, { geom: { x, y, w: 300, h: 200, z } })

beforeEach(() => {
  // With what surrounds it, this window leaves an area of 1610 × 910.
  vi.stubGlobal('innerWidth', 1884)
  vi.stubGlobal('innerHeight', 964)
})

it('moves the focus, and remembers the last agent', async () => {
  const panes = [pane('a', { agent: 'codex' }), pane('b')]
  const { get, ws, saves, lastAgentPane } = await openWindow({ workspaces: [workspace('A', panes)] })
  get().setActivePane('A', 'a')
  expect(saves).toHaveLength(0)
  get().toggleMaximizedPane('A', 'a')
  get().setActivePane('A', 'b')
  expect([ws('A').activePaneId, ws('A').maximizedPaneId, lastAgentPane('A')]).toEqual(['b', undefined, 'a'])
  expect(saves).toHaveLength(2)
})

it('moves a pane in the tree', async () => {
  const { get, ws, events } = await openWindow({
    workspaces: [
      workspace(
        'A',
        ['a', 'b', 'c'].map((id) => pane(id)),
      ),
    ],
  })
  const before = ws('A').layout
  get().movePane('A', 'a', 'a', 'left')
  get().movePane('A', 'a', 'foreign', 'left')
  expect(ws('A').layout).toBe(before)
  expect(events).toEqual([])
  get().movePane('A', 'c', 'a', 'left')
  expect(collectPaneIds(ws('A').layout)).toEqual(['c', 'a', 'b'])
  expect(ws('A')).toMatchObject({ activePaneId: 'c', layoutAuto: false })
  expect(events).toEqual([['pane_moved', { mode: 'left' }]])
})

it('lets a canvas follow the tiles until a window is moved by hand', async () => {
  const { get, ws, saves } = await openWindow({
    workspaces: [
      workspace(
        'A',
        ['a', 'b', 'c', 'd'].map((id) => pane(id)),
      ),
    ],
  })
  const boxes = () => ws('A').panes.map(({ geom }) => Object.values(geom!))
  get().setLayoutMode('A', 'canvas')
  expect(boxes()).toEqual([
    [0, 0, 800, 450, 1],
    [810, 0, 800, 450, 2],
    [0, 460, 800, 450, 3],
    [810, 460, 800, 450, 4],
  ])
  const count = saves.length
  get().refitTiledCanvas('A')
  expect(saves).toHaveLength(count)
  vi.stubGlobal('innerWidth', 1284)
  get().refitTiledCanvas('A')
  expect(saves).toHaveLength(count + 1)
  expect(boxes()[1]).toEqual([510, 0, 500, 450, 2])

  get().setPaneGeom('A', 'a', { x: 33 })
  get().setLayoutMode('A', 'split')
  get().setLayoutMode('A', 'canvas')
  expect(ws('A').panes[0]?.geom?.x).toBe(33)
})

it('tiles a canvas in reading order', async () => {
  const panes = [at('low', 0, 500), at('right', 400, 10), at('left', 10, 30)]
  const { get, ws } = await openWindow({
    workspaces: [workspace('A', panes, { layoutMode: 'canvas', canvasArranged: true })],
  })
  get().fitWorkspacePanes('A')
  expect(collectPaneIds(ws('A').layout)).toEqual(['left', 'right', 'low'])
  expect(ws('A').canvasArranged).toBe(false)
  expect(ws('A').panes[2]?.geom).toMatchObject({ x: 0, y: 0, z: 1 })
})

it('brings windows to the front, and counts anew before the numbers grow too large', async () => {
  const panes = [at('a', 0, 0, 1001), at('b', 0, 0, 1001), at('c', 0, 0, 7)]
  const { get, ws, saves } = await openWindow({ workspaces: [workspace('A', panes)] })
  const order = () => ws('A').panes.map(({ geom }) => geom?.z)
  get().bringToFront('A', 'a')
  expect(order()).toEqual([3, 2, 1])
  const still = ws('A')
  get().bringToFront('A', 'a')
  expect(ws('A')).toBe(still)
  get().bringToFront('A', 'c')
  expect(order()).toEqual([3, 2, 4])
  expect(ws('A').panes[0]).toBe(still.panes[0])
  expect(saves).toHaveLength(0)
})

it('shows the window that becomes the active one above the others, and above those that come by themselves', async () => {
  const panes = [at('a', 0, 0, 1), at('b', 0, 0, 2)]
  const { get, ws } = await openWindow({ workspaces: [workspace('A', panes, { layoutMode: 'canvas' })] })
  get().setActivePane('A', 'a')
  expect(ws('A').panes.map(({ geom }) => geom?.z)).toEqual([3, 2])
  get().addPane('A', 'shell', 'grid', '', '', undefined, { activate: false })
  expect(ws('A').panes.map(({ geom }) => geom?.z)).toEqual([5, 2, 4])
})

it('changes no other pane while one is dragged', async () => {
  const panes = Array.from({ length: 50 }, (_, i) => at(`p${i}`, i, i, i + 1))
  const { get, useStore } = await openWindow({ workspaces: [workspace('A', panes), workspace('B')] })
  const before = get().workspaces
  const drawn = new Set<string>()
  const unsubscribe = useStore.subscribe((next, previous) => {
    next.workspaces[0]?.panes.forEach((one, i) => {
      if (one !== previous.workspaces[0]?.panes[i]) drawn.add(one.id)
    })
  })
  for (let x = 0; x < 20; x++) get().setPaneGeom('A', 'p7', { x })
  unsubscribe()
  expect([...drawn]).toEqual(['p7'])
  expect(get().workspaces[1]).toBe(before[1])
  expect(get().workspaces[0]?.layout).toBe(before[0]?.layout)
})

it('gathers panes on the main canvas', async () => {
  const saved = {
    workspaces: [
      workspace('A', [pane('a1'), pane('a2')]),
      workspace('B', [pane('b')]),
      workspace('C', [pane('c')], { archived: true }),
    ],
  }
  const { get } = await openWindow(saved)
  get().addToMainCanvas('C', 'c')
  get().addToMainCanvas('B', 'b')
  get().addToMainCanvas('B', 'b')
  const [b] = get().mainCanvas
  expect(get().addWorkspaceToMainCanvas('A', { width: 1600, height: 900 })).toBe(2)
  expect(get().addWorkspaceToMainCanvas('A', { width: 1600, height: 900 })).toBe(2)
  expect(get().mainCanvas.map(({ paneId, geom }) => [paneId, geom.z])).toEqual([
    ['b', 1],
    ['a1', 2],
    ['a2', 3],
  ])
  expect(get().mainCanvas[0]).toBe(b)
  get().removeFromMainCanvas('a1')
  expect(get().mainCanvas).toHaveLength(2)
})

it('shows the panes used last in auto mode, each in its place', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const ids = ['a', 'b', 'c', 'd', 'e']
  const paneUsedAt = { a: 5, b: 4, c: 3, d: 2, e: 1 }
  const { get, saves } = await openWindow({
    workspaces: [
      workspace(
        'A',
        ids.map((id) => pane(id)),
      ),
    ],
    paneUsedAt,
  })
  get().setMainCanvasAutoCount(4)
  get().setMainCanvasAuto(true)
  expect(get().mainCanvasAutoSlots).toEqual(['a', 'b', 'c', 'd'])
  const tree = get().mainCanvasAutoLayout
  const count = saves.length
  get().syncMainCanvasAuto()
  expect(get().mainCanvasAutoLayout).toBe(tree)

  get().removeFromMainCanvas('b')
  get().syncMainCanvasAuto()
  expect(get().mainCanvasAutoSlots).toEqual(['a', 'e', 'c', 'd'])
  expect(get().mainCanvasAutoLayout).toMatchObject({ id: (tree as { id: string }).id })
  vi.setSystemTime(Date.now() + 5)
  get().addToMainCanvas('A', 'b')
  vi.useRealTimers()
  get().syncMainCanvasAuto()
  expect(get().mainCanvasAutoSlots).toContain('b')
  expect(saves).toHaveLength(count + 1)
  get().setMainCanvasAutoCount(7)
  expect(get().mainCanvasAutoCount).toBe(6)
  get().setMainCanvasAuto(false)
  expect([get().mainCanvasAutoSlots, get().mainCanvasAutoLayout]).toEqual([[], null])
})
