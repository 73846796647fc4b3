// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { useStore } from '#pages/model/workspaces'
import { inputDrops } from './registries.ts'
import { typeIntoPane } from './type-into-pane.ts'

test('a text goes to the program, or to the pane when none runs', () => {
  const ptyInput = vi.fn()
  const drop = vi.fn()
  fakeBridge({ ptyInput })
  let held = false
  inputDrops.set('a', { host: document.body, holds: () => held, drop })
  typeIntoPane('a', 'Проверь')
  held = true
  typeIntoPane('a', 'Проверь ещё')
  expect([ptyInput.mock.calls, drop.mock.calls]).toEqual([[['a', 'Проверь']], [['Проверь ещё']]])
})

test('the user finds the text in the window that shows the pane', () => {
  const raiseWorkspace = vi.fn()
  fakeBridge({ ptyInput: vi.fn(), raiseWorkspace, saveState: async () => undefined, markPaneFresh: vi.fn() })
  const { createWorkspace, setPoppedOut } = useStore.getState()
  const [here, there] = ['/work/app', '/work/other'].map((root) =>
    createWorkspace({ name: root, root, panes: [{ agent: 'shell' }] }),
  )
  setPoppedOut([there!])
  for (const { panes } of useStore.getState().workspaces) typeIntoPane(panes[0]!.id, 'Проверь')
  expect(raiseWorkspace.mock.calls).toEqual([[there]])
  expect(useStore.getState().workspaces.map(({ id }) => id)).toEqual([here, there])
})
