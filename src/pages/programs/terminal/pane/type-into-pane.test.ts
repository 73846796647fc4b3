// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { shareValues } from '#pages/kit/system'
import { useStore } from '#pages/model/workspaces'
import { inputDrops } from './registries.ts'
import { shareLeftInput } from './sleep.ts'
import { typeIntoPane } from './type-into-pane.ts'

test('speech may be an answer where the program keeps one in words; any other text is left for the input line', () => {
  const [ptyInput, paste, takeUpLeft] = [vi.fn(), vi.fn(), vi.fn()]
  fakeBridge({ ptyInput, saveState: async () => undefined, markPaneFresh: vi.fn() })
  const { createWorkspace } = useStore.getState()
  const workspace = createWorkspace({
    name: 'app',
    root: '/work/app',
    panes: [{ agent: 'claude' }, { agent: 'codex' }],
  })
  const { panes } = useStore.getState().workspaces.find(({ id }) => id === workspace)!
  const [claude, codex] = panes.map(({ id }) => id)
  for (const id of [claude!, codex!]) {
    inputDrops.set(id, {
      host: document.body,
      drop() {},
      paste: (text) => paste(id, text),
      takeUpLeft: () => takeUpLeft(id),
    })
  }
  typeIntoPane(claude!, 'да', true)
  expect([paste.mock.calls, takeUpLeft.mock.calls]).toEqual([[[claude, 'да']], []])
  typeIntoPane(codex!, 'да', true)
  typeIntoPane(claude!, 'Проверь')
  expect([paste.mock.calls.length, takeUpLeft.mock.calls, ptyInput.mock.calls]).toEqual([1, [[codex], [claude]], []])
  useStore.setState({ workspaces: [] })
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

// An agent may have left its pane to a shell.
test.each([
  ['shell', '!!! три\tчетыре'],
  ['claude', ' !!! три четыре'],
] as const)(
  '%s without a view here gets one line, as it takes that; several are left for the window that shows it',
  async (agent, typed) => {
    const ptyInput = vi.fn()
    const told = vi.fn()
    fakeBridge({
      ptyInput,
      ptyHas: async () => true,
      paneStartStage: async () => 'ready' as const,
      saveState: async () => undefined,
      markPaneFresh: vi.fn(),
    })
    useStore.getState().createWorkspace({ name: 'app', root: '/work/app', panes: [{ agent }] })
    const id = useStore.getState().workspaces[0]!.panes[0]!.id
    const ends = [shareLeftInput(), shareValues('left-input', told).end]
    for (const text of ['раз\nдва', '!!! три\tчетыре']) typeIntoPane(id, text)
    await vi.waitFor(() => expect(told.mock.lastCall).toMatchObject([id, { typed: { draft: 'раз\nдва' } }]))
    expect(ptyInput.mock.calls).toEqual([[id, typed]])
    for (const end of ends) end()
    useStore.setState({ workspaces: [] })
  },
)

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
