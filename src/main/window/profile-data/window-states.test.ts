import { expect, test } from 'vitest'
import type { AppPage } from '#desktop'
import type { LoadedState, Workspace } from '#shared/window/state'
import { WindowStates } from './window-states.ts'

const state = (panes: Record<string, string>, more: Partial<LoadedState> = {}): LoadedState => {
  const list = Object.entries(panes).map(([id, title]) => ({ id, title, agent: 'shell' as const }))
  const workspace: Workspace = { id: 'w', name: 'w', root: '/w', panes: list, layout: null, createdAt: 1, updatedAt: 1 }
  return { version: 1, workspaces: [workspace], ...more }
}
const panesOf = ({ workspaces }: LoadedState) =>
  Object.fromEntries(workspaces[0]!.panes.map(({ id, title }) => [id, title]))
const page = () => ({}) as AppPage

test('changes of two windows that save in the same moment both hold', () => {
  const states = new WindowStates()
  const [one, two] = [page(), page()]
  states.begin(state({ a: 'A', b: 'B' }), one)
  expect(panesOf(states.load(two)!)).toEqual({ a: 'A', b: 'B' })

  expect(states.save(state({ a: 'A', b: 'B', c: 'new' }, { paneUsedAt: { a: 1 } }), undefined, one, true).joined).toBe(
    false,
  )
  const second = states.save(state({ a: 'A2' }, { paneUsedAt: { b: 2 } }), undefined, two, true)
  expect([second.joined, panesOf(second.state), second.state.paneUsedAt]).toEqual([
    true,
    { a: 'A2', c: 'new' },
    { a: 1, b: 2 },
  ])

  // Neither page has taken up the joined state yet.
  expect(panesOf(states.save(state({ a: 'A2', d: 'D' }), undefined, two, true).state)).toEqual({
    a: 'A2',
    c: 'new',
    d: 'D',
  })
  expect(panesOf(states.save(state({ a: 'A', b: 'B' }), undefined, one, true).state)).toEqual({ a: 'A2', d: 'D' })
})

test('a window that has taken up the newest state may change everything in it', () => {
  const states = new WindowStates()
  const [one, two] = [page(), page()]
  states.begin(state({ a: 'A' }), one)
  states.load(two)
  const { revision } = states.save(state({ a: 'A', b: 'B' }), undefined, one, true)
  const next = states.save(state({ b: 'B' }), revision, two, true)
  expect([next.joined, panesOf(next.state)]).toEqual([false, { b: 'B' }])
})

test('of a closed pane not even its id stays', () => {
  const states = new WindowStates()
  const one = page()
  states.begin(state({ a: 'A', b: 'B' }, { paneUsedAt: { a: 1, b: 2 } }), one)
  states.save(state({ b: 'B' }, { paneUsedAt: { b: 2 } }), undefined, one, true)
  expect(Object.keys(states.load(one)?.paneUsedAt ?? {})).toEqual(['b'])
})

test('only the main window says which workspace is on its screen', () => {
  const states = new WindowStates()
  const [main, popout] = [page(), page()]
  states.begin(state({ a: 'A' }, { activeWorkspaceId: 'w' }), main)
  states.load(popout)
  const saved = states.save(state({ a: 'A2' }, { activeWorkspaceId: 'other' }), undefined, popout, false)
  expect([panesOf(saved.state), saved.state.activeWorkspaceId]).toEqual([{ a: 'A2' }, 'w'])

  states.save(state({ a: 'A' }, { activeWorkspaceId: 'x' }), undefined, main, true)
  const joined = states.save(state({ a: 'A3' }), undefined, popout, false)
  expect([joined.joined, panesOf(joined.state), joined.state.activeWorkspaceId]).toEqual([true, { a: 'A3' }, 'x'])
})
