// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { collectPaneIds } from '#pages/model/layout'
import { useChromeStore } from '#pages/model/modes'
import { withParts } from '#pages/model/parts/testing'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { TransferHost } from '#pages/programs/conversations/testing'
import type { LayoutNode, PaneKind } from '#shared/window/state'
import { endPaneDrag } from '../drag/payload.ts'
import { promptTarget } from './prompt-target.ts'
import { WorkspaceDeck } from './workspace-deck.tsx'

const row = (...ids: string[]): LayoutNode => ({
  type: 'split',
  id: ids.join(''),
  direction: 'row',
  sizes: ids.map(() => 1 / ids.length),
  children: ids.map((paneId) => ({ type: 'pane', paneId })),
})

/** The panes whose frames were drawn: each asks for its status. */
const drawn = vi.hoisted((): string[] => [])
vi.mock(import('#pages/model/statuses'), async (original) => ({
  ...(await original()),
  usePaneStatus: (id: string) => void drawn.push(id),
}))
const killed: string[] = []
const worktreeDialog = vi.hoisted(() => vi.fn((_props: { onClosePanesAt(path: string): number }) => null))
const promptLibrary = vi.hoisted(() => vi.fn((_props: { hasTarget: boolean; onInsert(text: string): void }) => null))
vi.mock('#pages/project/files', async (original) => ({ ...(await original<object>()), PromptLibrary: promptLibrary }))
vi.mock('#pages/project/git', async (original) => ({ ...(await original<object>()), WorktreeModal: worktreeDialog }))

const show = (activeId: string | undefined, poppedOut: string[] = []) =>
  renderPage(
    withParts(
      <>
        <WorkspaceDeck activeId={activeId} poppedOut={poppedOut} />
        <TransferHost />
      </>,
    ),
  )
const mounted = () =>
  [...document.querySelectorAll<HTMLElement>('.workspace-view')].map((view) => [
    view.querySelector<HTMLElement>('[data-workspace-area]')?.dataset.workspaceArea,
    view.hidden,
  ])
const frame = (id: string) => document.querySelector<HTMLElement>(`[data-pane-id="${id}"]`)!

beforeEach(() => {
  fakeBridge({ ptyKill: (id: string) => killed.push(id) })
  useStore.setState({
    workspaces: [
      workspace('w1', [pane('a'), pane('b'), pane('c')], { layout: row('a', 'b', 'c') }),
      workspace('w2', [pane('d')], { layout: { type: 'pane', paneId: 'd' }, maximizedPaneId: 'gone' }),
      workspace('w3'),
    ],
  })
})
afterEach(() => {
  drawn.length = killed.length = 0
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  endPaneDrag()
})

it('keeps opened workspaces mounted and shows the active one', async () => {
  await show('w1')
  const first = frame('a')
  await show('w2')
  await show(undefined)
  expect(mounted()).toEqual([
    ['w1', true],
    ['w2', true],
  ])
  expect(document.querySelector('.has-max')).toBeNull()
  await show('w1')
  expect([frame('a') === first, mounted()[0]]).toEqual([true, ['w1', false]])
  await show('w1', ['w1'])
  expect(mounted()).toEqual([['w2', true]])
  await show('w2')
  expect(mounted()).toEqual([
    ['w1', true],
    ['w2', false],
  ])
  await show('w3')
  expect(document.querySelector('.launch')?.textContent).toContain('Терминал')
})

it('draws only the frame whose pane changed', async () => {
  await show('w1')
  drawn.length = 0
  await act(async () => useStore.getState().renamePane('w1', 'b', 'Новое имя'))
  expect([...new Set(drawn)]).toEqual(['b'])
  drawn.length = 0
  await act(async () => useStore.getState().setActivePane('w1', 'c'))
  expect([...new Set(drawn)].sort()).toEqual(['a', 'c'])
})

it('opens dialogs of the workspace on screen although hidden ones are mounted, and closes them with it', async () => {
  await show('w1')
  await show('w2')
  await act(async () => useChromeStore.getState().setWsModal('background'))
  expect(document.querySelector('[role=dialog]')?.textContent).toContain('«w2»')
  await show('w1')
  expect([useChromeStore.getState().wsModal, document.querySelector('[role=dialog]')]).toEqual([null, null])
})

it('keeps the place of a pane that only a newer version can show', async () => {
  const panes = [pane('a'), pane('new', { agent: 'hologram' as PaneKind })]
  useStore.setState({ workspaces: [workspace('w1', panes, { layout: row('a', 'new') })] })
  await show('w1')
  expect(frame('a')).not.toBeNull()
  expect(frame('new').textContent).toContain('Панель «hologram» в этой версии не открывается.')
  expect(useStore.getState().workspaces[0]?.panes).toHaveLength(2)
})

it('closes another pane than the active one, which stays that: its process ends first', async () => {
  await show('w1')
  useStore.getState().setActivePane('w1', 'c')
  const cross = frame('b').querySelector<HTMLElement>('.pane-close')
  await act(async () => {
    cross?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
    cross?.click()
  })
  const [left] = useStore.getState().workspaces
  expect([killed, left?.panes.map(({ id }) => id), left?.activePaneId]).toEqual([['b'], ['a', 'c'], 'c'])
  expect(frame('b')).toBeNull()
})

/** Drags one pane by its head to a point of another, which is 400 × 300 px. */
async function dropPane(source: string, target: string, clientX: number, clientY: number) {
  const dataTransfer = new DataTransfer()
  const fire = (element: Element, type: string) =>
    act(async () =>
      element.dispatchEvent(
        Object.assign(new Event(type, { bubbles: true, cancelable: true }), { dataTransfer, clientX, clientY }),
      ),
    )
  frame(target).getBoundingClientRect = () => new DOMRect(0, 0, 400, 300)
  await fire(frame(source).querySelector('.pane-head')!, 'dragstart')
  await fire(frame(target), 'dragover')
  await fire(frame(target), 'drop')
}
const tree = () => useStore.getState().workspaces[0]!.layout
const dialog = () => document.querySelector('[role=dialog]')

it('moves a pane that is dropped at an edge, and in the middle exchanges it or asks about its conversation', async () => {
  await show('w1')
  await dropPane('c', 'a', 50, 150)
  expect([collectPaneIds(tree()), dialog()]).toEqual([['c', 'a', 'b'], null])
  await dropPane('b', 'c', 200, 150)
  expect([collectPaneIds(tree()), dialog()]).toEqual([['b', 'a', 'c'], null])
  const before = tree()
  await act(async () => useStore.getState().switchPaneAgent('w1', 'b', 'claude'))
  await dropPane('b', 'a', 200, 150)
  expect(tree()).toBe(before)
  expect(dialog()?.querySelector('h2')?.textContent).toBe('Перенести беседу из «b» в «a»?')
  await act(async () => useStore.getState().removePane('w1', 'b'))
  expect(dialog()?.querySelector('h2')?.textContent).toBe('Перенос не выполнен')
  await act(async () => dialog()?.querySelector<HTMLElement>('footer button')?.click())
  expect(dialog()).toBeNull()
})

it('starts no drag of a pane from a button of its head', async () => {
  await show('w1')
  const head = frame('a').querySelector<HTMLElement>('.pane-head')!
  const dragsFrom = async (selector: string) => {
    await act(async () =>
      head.querySelector(selector)?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })),
    )
    return head.draggable
  }
  expect([await dragsFrom('.pane-close'), await dragsFrom('.pane-title'), await dragsFrom('.pane-more')]).toEqual([
    false,
    true,
    false,
  ])
})

it('keeps a corner working when the grid is built anew at the same places', async () => {
  vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(1600)
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(900)
  await show('w1')
  const tile = () => act(async () => useStore.getState().fitWorkspacePanes('w1'))
  await tile()
  await tile()
  const fire = (target: EventTarget, type: string, clientX: number, clientY: number) =>
    act(async () => target.dispatchEvent(new PointerEvent(type, { bubbles: true, buttons: 1, clientX, clientY })))
  await fire(document.querySelector('.split-corner')!, 'pointerdown', 800, 450)
  await fire(window, 'pointermove', 900, 500)
  await fire(window, 'pointerup', 900, 500)
  const { width, height } = frame('a').parentElement!.style
  expect([width, height]).toEqual(['895px', '495px'])
})

it('offers a prompt only to a pane that can take it', () => {
  const panes = [pane('a'), pane('f', { agent: 'files' }), pane('b')]
  const target = (activePaneId: string, count = 3) =>
    promptTarget(workspace('w1', panes.slice(0, count), { activePaneId }))
  expect([target('a'), target('f'), target('f', 2)]).toEqual(['a', undefined, 'a'])
})

it('types a prompt into the pane from which the library was opened, and into no other when that has gone', async () => {
  const ptyInput = vi.fn()
  fakeBridge({ ptyInput, ptyKill() {}, ptyHas: async () => true, paneStartStage: async () => 'ready' as const })
  useStore.getState().setActivePane('w1', 'a')
  await show('w1')
  await act(async () => useChromeStore.getState().setPromptsOpen(true))
  const library = () => promptLibrary.mock.lastCall![0]
  await act(async () => useStore.getState().setActivePane('w1', 'b'))
  await act(async () => library().onInsert('Проверь'))
  expect(ptyInput.mock.calls).toEqual([['a', 'Проверь']])
  await act(async () => useStore.getState().removePane('w1', 'a'))
  expect(library().hasTarget).toBe(false)
})

it('closes the panes in a worktree that goes, whichever workspace of the project they belong to', async () => {
  const inCopy = (id: string) => pane(id, { cwd: '/app-worktrees/x' })
  useStore.setState({
    workspaces: [
      workspace('w1', [pane('a')]),
      workspace('w2', [inCopy('b')]),
      workspace('w3', [inCopy('c')], { archived: true }),
    ],
  })
  useChromeStore.setState({ wsModal: 'worktree' })
  await show('w1')
  expect(worktreeDialog.mock.lastCall?.[0].onClosePanesAt('/app-worktrees/x')).toBe(1)
  expect(killed).toEqual(['b'])
})
