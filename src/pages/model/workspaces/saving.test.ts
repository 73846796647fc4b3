import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { buildGrid, collectPaneIds } from '#pages/model/layout'
import type { StoredState } from '#shared/window/state'
import { openWindow, pane, workspace } from './testing.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 })
})
afterEach(() => {
  vi.useRealTimers()
})

const live = workspace('B', [pane('b')])

it.each<[string, StoredState, string | undefined, string]>([
  ['nothing saved', {}, undefined, 'dashboard'],
  [
    'an archived active workspace',
    { activeWorkspaceId: 'A', workspaces: [workspace('A', [], { archived: true }), live] },
    'B',
    'workspace',
  ],
  ['only archived ones', { workspaces: [workspace('A', [], { archived: true })] }, undefined, 'dashboard'],
])('starts with %s', async (_, saved, active, screen) => {
  const { get } = await openWindow(saved)
  expect([get().loaded, get().activeWorkspaceId, get().screen]).toEqual([true, active, screen])
})

it('reads odd values of the main canvas as the defaults', async () => {
  const odd = { mainCanvasAutoCount: 5, mainCanvasLayoutMode: 'tiles', mainCanvasAuto: 'yes', mainCanvasLayout: {} }
  const { get } = await openWindow(odd as unknown as StoredState)
  expect(get()).toMatchObject({
    mainCanvasAutoCount: 6,
    mainCanvasLayoutMode: 'canvas',
    mainCanvasAuto: false,
    mainCanvasLayout: null,
  })
})

it('saves nothing until a state was loaded', async () => {
  const { useStore } = await openWindow()
  useStore.setState({ loaded: false, workspaces: [] })
  const saveState = vi.fn()
  fakeBridge({ saveState, loadState: () => Promise.reject(new Error('Нет доступа')) })
  await expect(useStore.getState().init()).rejects.toThrow('Нет доступа')
  useStore.getState().persist()
  useStore.getState().renameWorkspace('A', 'x')
  expect(saveState).not.toHaveBeenCalled()
})

it('leaves the user on the screen that he chose while the state was loading', async () => {
  const { useStore } = await openWindow()
  fakeBridge({ loadState: async () => ({ version: 1, workspaces: [workspace('A')], activeWorkspaceId: 'A' }) })
  const loading = useStore.getState().init()
  useStore.getState().openLibrary()
  await loading
  expect(useStore.getState()).toMatchObject({ activeWorkspaceId: 'A', screen: 'library' })
})

it('keeps what another window saved while this one was loading', async () => {
  const { useStore } = await openWindow()
  const old = workspace('A', [pane('a')])
  fakeBridge({ loadState: async () => ({ version: 1, workspaces: [old], activeWorkspaceId: 'A' }) })
  const loading = useStore.getState().init()
  useStore.getState().applyExternalState({
    workspaces: [workspace('A', [pane('a'), pane('new')])],
    mainCanvas: [{ workspaceId: 'A', paneId: 'new', geom: { x: 0, y: 0, w: 9, h: 9, z: 1 } }],
    paneUsedAt: { new: 7 },
  })
  await loading
  const { workspaces, mainCanvas, paneUsedAt, activeWorkspaceId } = useStore.getState()
  expect(workspaces[0]?.panes.map(({ id }) => id)).toEqual(['a', 'new'])
  expect([mainCanvas.length, paneUsedAt, activeWorkspaceId]).toEqual([1, { new: 7 }, 'A'])
})

it('never takes what was made before the first load for the whole state', async () => {
  const { useStore } = await openWindow()
  useStore.setState({ loaded: false })
  fakeBridge({ loadState: async () => ({ version: 1, workspaces: [workspace('A')] }) })
  const loading = useStore.getState().init()
  useStore.setState({ workspaces: [workspace('early')] })
  await loading
  expect(useStore.getState().workspaces.map(({ id }) => id)).toEqual(['A'])
})

it('gathers use marks into one save', async () => {
  const { get, saves } = await openWindow({ workspaces: [workspace('A', [pane('a'), pane('b')])] })
  get().markPaneUsed('a')
  vi.advanceTimersByTime(1000)
  get().markPaneUsed('b')
  get().markPaneUsed('stranger')
  vi.advanceTimersByTime(1999)
  expect(saves).toHaveLength(0)
  vi.advanceTimersByTime(1)
  expect(saves.map((state) => state.paneUsedAt)).toEqual([{ a: 1_000_000, b: 1_001_000 }])

  vi.advanceTimersByTime(7000)
  get().markPaneUsed('a')
  expect(get().paneUsedAt.a).toBe(1_000_000)
  get().markPaneUsed('a', { force: true })
  expect(get().paneUsedAt.a).toBe(1_010_000)
  get().markPaneUsed('a', { force: true, ts: 5 })
  get().hideFromMainCanvasAuto('a')
  expect(saves.at(-1)?.paneUsedAt.a).toBe(1_010_000)
  vi.advanceTimersByTime(10)
  get().markPaneUsed('a')
  expect(get().paneUsedAt.a).toBe(1_010_010)
  get().persist()
  const count = saves.length
  vi.advanceTimersByTime(5000)
  expect(saves).toHaveLength(count)
})

it('lets two windows work on one state', async () => {
  const panes = [pane('a1'), pane('a2')]
  const saved = {
    workspaces: [workspace('A', panes, { layout: buildGrid(['a1', 'a2']) }), workspace('B', [pane('b')])],
  }
  const one = await openWindow(saved)
  const two = await openWindow(saved)
  const before = two.get()

  one.get().markPaneUsed('a1', { ts: 500 })
  two.get().markPaneUsed('a1', { ts: 900 })
  two.get().markPaneUsed('b', { ts: 100 })
  const marks = two.get().paneUsedAt
  one.get().renamePane('A', 'a1', 'Сервер')
  two.get().applyExternalState(one.saves.at(-1)!)

  expect(two.paneOf('a1')).toMatchObject({ title: 'Сервер', titleLocked: true })
  expect(two.saves).toEqual([])
  expect(two.get().paneUsedAt).toBe(marks)
  expect(two.paneOf('a2')).toBe(before.workspaces[0]?.panes[1])
  expect(two.ws('A').layout).toBe(before.workspaces[0]?.layout)
  expect(two.ws('B')).toBe(before.workspaces[1])

  two.get().setActiveWorkspace('B')
  two.get().renameWorkspace('B', 'Сайт')
  one.get().applyExternalState(two.saves.at(-1)!)
  // Not before it knows that its own change has arrived.
  expect(one.ws('B').name).toBe('B')
  await vi.advanceTimersByTimeAsync(0)
  expect(one.get().activeWorkspaceId).toBe('A')
  expect(one.get().workspaces.map((ws) => ws.name)).toEqual(['A', 'Сайт'])
  expect(one.get().paneUsedAt).toEqual({ a1: 900, b: 100 })
  expect(one.paneOf('a1')?.title).toBe('Сервер')
})

it('saves in a window of one workspace nothing of what the main window shows', async () => {
  const saved = { workspaces: [workspace('A', [pane('a')]), workspace('B', [pane('b')])], activeWorkspaceId: 'B' }
  const main = await openWindow(saved)
  const popout = await openWindow(saved, [], 'A')
  popout.get().renamePane('A', 'a', 'Сервер')
  expect(popout.saves.at(-1)).not.toHaveProperty('activeWorkspaceId')
  expect([popout.shownWorkspaceId(), popout.get().screen]).toEqual(['A', 'workspace'])
  main.get().applyExternalState(popout.saves.at(-1)!)
  main.get().persist()
  expect([main.shownWorkspaceId(), main.saves.at(-1)?.activeWorkspaceId]).toEqual(['B', 'B'])
})

it('leaves what is being dragged where it is when another window saves', async () => {
  const saved = { workspaces: [workspace('A', [pane('a1'), pane('a2')], { layout: buildGrid(['a1', 'a2']) })] }
  const { get, saves, ws, paneOf } = await openWindow(saved)
  const { layout } = ws('A')
  if (layout?.type !== 'split') throw new Error('one row of two')
  const theirs = structuredClone(get().workspaces)
  theirs[0]!.panes.push(pane('a3', { title: 'Новая' }))
  get().setSplitSizes('A', layout.id, [0.7, 0.3], { persist: false })
  get().setPaneGeom('A', 'a1', { x: 333 })
  get().applyExternalState({ workspaces: theirs }, 1)
  get().applyExternalState({ workspaces: structuredClone(theirs) }, 2)
  expect([paneOf('a1')?.geom?.x, paneOf('a3')?.title]).toEqual([333, 'Новая'])
  get().persist()
  expect(collectPaneIds(saves.at(-1)?.workspaces[0]?.layout)).toEqual(['a1', 'a2', 'a3'])
  expect(JSON.stringify(saves.at(-1)?.workspaces[0]?.layout)).toContain('0.7')
})

it('recovers sessions and titles of Codex panes after the start', async () => {
  const id = '0195f0a0-1111-7222-8333-444455556666'
  const saved = {
    workspaces: [
      workspace('A', [
        pane('bare', { agent: 'codex', title: id }),
        pane('known', { agent: 'codex', title: '', agentSessionId: 'linked' }),
        pane('web', { agent: 'browser' }),
      ]),
    ],
  }
  const { paneOf, sent, saves } = await openWindow(saved, [
    { provider: 'codex', id, title: 'Починить вход' },
    {
      provider: 'claude',
      id: 'c',
      title: 'Отчёт',
      links: [{ provider: 'codex', sessionId: 'linked', cwd: '', state: 'ok' }],
    },
  ])
  await vi.advanceTimersByTimeAsync(1)
  expect(sent).toEqual(['detach web'])
  expect(paneOf('bare')?.title).toBe('Починить вход')
  expect(paneOf('known')?.title).toBe('Отчёт')
  expect(saves.length).toBeGreaterThan(0)
})

it('does not go back to a pane that the user has left again, when another window has seen only half of that', async () => {
  const { get, saves } = await openWindow({
    workspaces: [workspace('A', [pane('a'), pane('b')], { activePaneId: 'a' })],
  })
  get().setActivePane('A', 'b')
  get().setActivePane('A', 'a')
  // That comes before the answers to the two saves.
  get().applyExternalState(structuredClone(saves[0]!), 1)
  expect(get().workspaces[0]?.activePaneId).toBe('a')
})
