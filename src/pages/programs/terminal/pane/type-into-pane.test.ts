// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { shareValues } from '#pages/kit/system'
import { useStore } from '#pages/model/workspaces'
import { inputDrops } from './registries.ts'
import { shareLeftInput } from './sleep.ts'
import { typeIntoPane } from './type-into-pane.ts'

test('speech may be an answer and is pasted at once; any other text is left for the input line', () => {
  const [ptyInput, paste, takeUpLeft] = [vi.fn(), vi.fn(), vi.fn()]
  fakeBridge({ ptyInput })
  inputDrops.set('a', { host: document.body, drop() {}, paste, takeUpLeft })
  typeIntoPane('a', 'да', true)
  expect(takeUpLeft).not.toHaveBeenCalled()
  typeIntoPane('a', 'Проверь')
  expect([paste.mock.calls, takeUpLeft.mock.calls, ptyInput.mock.calls]).toEqual([[['да']], [[]], []])
})

test('a question in a pane without a view here gets no letter of it', async () => {
  const ptyInput = vi.fn()
  const paneStartStage = vi.fn(async () => 'asking' as const)
  fakeBridge({ ptyInput, ptyHas: async () => true, paneStartStage })
  typeIntoPane('c', 'Проверь')
  await vi.waitFor(() => expect(paneStartStage).toHaveBeenCalled())
  await new Promise((resolve) => setTimeout(resolve))
  expect(ptyInput).not.toHaveBeenCalled()
})

test('a pane that has neither a program nor a view here keeps the texts in their order', async () => {
  const ptyInput = vi.fn()
  const told = vi.fn()
  fakeBridge({ ptyInput, ptyHas: async () => false })
  const ends = [shareLeftInput(), shareValues('left-input', told).end]
  for (const text of ['раз ', 'два']) typeIntoPane('b', text)
  await vi.waitFor(() => expect(told.mock.lastCall).toMatchObject(['b', { typed: { draft: 'раз два' } }]))
  expect(ptyInput).not.toHaveBeenCalled()
  for (const end of ends) end()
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
