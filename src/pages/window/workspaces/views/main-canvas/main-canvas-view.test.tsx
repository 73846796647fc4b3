// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { ScreenActionsSlot } from '#pages/model/headers'
import { withParts } from '#pages/model/parts/testing'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { focusOnCanvas } from './focus.ts'
import { MainCanvasView } from './main-canvas-view.tsx'

const initial = useStore.getState()
const store = () => useStore.getState()

const show = () =>
  renderPage(
    withParts(
      <>
        <ScreenActionsSlot />
        <MainCanvasView />
      </>,
    ),
  )
/** The panes that get the keyboard. */
const active = () => [...document.querySelectorAll<HTMLElement>('.pane-frame.active')].map((one) => one.dataset.paneId)
const press = (id: string) =>
  act(async () => {
    const title = document.querySelector(`[data-pane-id="${id}"] .pane-title`)
    title?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, cancelable: true }))
  })
const click = (selector: string) => act(async () => document.querySelector<HTMLElement>(selector)!.click())

/** An agent begins to work, half a minute later. */
const work = (id: string) =>
  act(async () => {
    vi.setSystemTime(Date.now() + 30_000)
    store().markPaneUsed(id)
  })

let stop: () => void
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
  fakeBridge({ saveState: async () => undefined })
  const panes = ['a', 'b', 'c', 'd', 'e'].map((id) => pane(id))
  const workspaces = [workspace('w', panes, { activePaneId: 'e' }), workspace('other')]
  useStore.setState({ ...initial, loaded: true, workspaces, activeWorkspaceId: 'other', screen: 'canvas' }, true)
  stop = useStore.subscribe((now, before) => now.paneUsedAt !== before.paneUsedAt && now.syncMainCanvasAuto())
})
afterEach(async () => {
  stop()
  await renderPage(null)
  focusOnCanvas()
  vi.useRealTimers()
})

test('on the automatic canvas the user stays where he is, whatever he looks at meanwhile and whoever works', async () => {
  for (const id of ['a', 'b', 'c', 'd']) await work(id)
  store().setMainCanvasAutoCount(4)
  store().setMainCanvasAuto(true)
  await show()
  await press('a')
  expect(active()).toEqual(['a'])
  await renderPage(null)
  await show()
  expect(active()).toEqual(['a'])

  for (const id of ['b', 'c', 'd', 'e']) await work(id)
  expect([store().mainCanvasAutoSlots, active()]).toEqual([['a', 'e', 'c', 'd'], ['a']])
  await press('c')
  await click('[data-pane-id="c"] .pane-close')
  await work('b')
  expect([store().mainCanvasAutoSlots, active()]).toEqual([['a', 'e', 'b', 'd'], ['a']])
  await click('[data-pane-id="a"] .pane-close')
  await work('c')
  expect(store().mainCanvasAutoSlots).not.toContain('a')
  const next = active()
  await work('a')
  expect([store().mainCanvasAutoSlots.includes('a'), active()]).toEqual([true, next])
})

test('a pane that the user adds to the canvas gets what he types, and goes with him into its workspace', async () => {
  for (const id of ['a', 'b']) store().addToMainCanvas('w', id)
  await show()
  await press('a')
  // A whole workspace that comes in front.
  await act(async () => {
    store().bringMainItemToFront('b')
    focusOnCanvas()
  })
  expect(active()).toEqual(['b'])
  await press('a')
  await click('[aria-label="Раскладка и окна главного холста"]')
  await click('.main-menu-kinds button')
  const added = store().mainCanvas.at(-1)?.paneId
  expect([store().mainCanvas.length, active()]).toEqual([3, [added]])

  await press('a')
  await click('[data-pane-id="a"] .pane-more')
  const entry = [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')].find(
    ({ textContent }) => textContent === 'Открыть воркспейс',
  )
  await act(async () => entry?.click())
  const { screen, activeWorkspaceId, workspaces } = store()
  expect([screen, activeWorkspaceId, workspaces[0]?.activePaneId]).toEqual(['workspace', 'w', 'a'])
})

test('an empty canvas tells of the panes that are in another window', async () => {
  store().setMainCanvasAuto(false)
  await show()
  const told = () => document.body.textContent?.includes('Они вернутся сюда вместе со своими воркспейсами')
  expect(told()).toBe(false)
  await act(async () => store().addToMainCanvas('w', 'a'))
  await act(async () => useStore.setState({ poppedOut: ['w'] }))
  expect(told()).toBe(true)
})
