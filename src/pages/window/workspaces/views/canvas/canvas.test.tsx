// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { withParts } from '#pages/model/parts/testing'
import { useStore, useWorkspace } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { PaneGeom } from '#shared/window/state'
import { CanvasView } from './canvas-view.tsx'

const saveState = vi.fn<typeof yelto.saveState>(async () => undefined)

const Shown = () => <CanvasView workspace={useWorkspace('w')!} />
const frame = (id: string) => document.querySelector<HTMLElement>(`[data-pane-id="${id}"]`)!
const boxOf = (id: string) => {
  const { left, top, width, height } = frame(id).style
  return [left, top, width, height].map((value) => Number.parseInt(value, 10))
}
const fire = (target: EventTarget, type: string, clientX: number, clientY: number) =>
  act(async () =>
    target.dispatchEvent(
      new PointerEvent(type, {
        bubbles: true,
        cancelable: true,
        buttons: type === 'pointerup' ? 0 : 1,
        clientX,
        clientY,
      }),
    ),
  )
const at = (x: number, y: number, z: number): PaneGeom => ({ x, y, w: 300, h: 200, z })
const saved = (id: string) => useStore.getState().workspaces[0]?.panes.find((one) => one.id === id)?.geom

beforeEach(async () => {
  // A press leaves a use mark, whose delayed save must not come between those that are counted.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  fakeBridge({ saveState })
  const panes = [pane('a', { geom: at(10, 20, 1) }), pane('b', { geom: at(50, 60, 2) })]
  useStore.setState({
    loaded: true,
    workspaces: [workspace('w', panes, { layoutMode: 'canvas', canvasArranged: false, activePaneId: 'a' })],
  })
  await renderPage(withParts(<Shown />))
  saveState.mockClear()
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

it('moves a window by its head and tells the store at the end', async () => {
  await fire(frame('a').querySelector('.pane-title')!, 'pointerdown', 100, 100)
  expect(saved('a')?.z).toBe(3)
  await fire(window, 'pointermove', 130, 140)
  expect([boxOf('a'), saved('a')?.x, saveState.mock.calls.length]).toEqual([[40, 60, 300, 200], 10, 0])
  await fire(window, 'pointerup', 130, 140)
  expect([saved('a'), saveState.mock.calls.length]).toEqual([{ ...at(40, 60, 3) }, 1])
  expect(useStore.getState().workspaces[0]?.canvasArranged).toBe(true)
})

it('resizes from a corner and keeps the opposite one', async () => {
  await fire(frame('b').querySelector('.window-handle-nw')!, 'pointerdown', 50, 60)
  await fire(window, 'pointermove', 500, 80)
  await fire(window, 'pointerup', 500, 80)
  expect(saved('b')).toMatchObject({ x: 294, y: 80, w: 56, h: 180 })
})

it('neither moves by a button nor while maximised', async () => {
  await fire(frame('a').querySelector('.pane-close')!, 'pointerdown', 0, 0)
  await fire(window, 'pointermove', 50, 50)
  expect([boxOf('a').slice(0, 2), useStore.getState().workspaces[0]?.activePaneId]).toEqual([[10, 20], 'a'])
  await act(async () => useStore.getState().toggleMaximizedPane('w', 'a'))
  await fire(frame('a').querySelector('.pane-title')!, 'pointerdown', 0, 0)
  await fire(window, 'pointermove', 50, 50)
  expect([frame('a').style.left, frame('a').querySelectorAll('.window-handle').length, saved('a')?.x]).toEqual([
    '',
    0,
    10,
  ])
})

it('saves a gesture that the window does not outlive', async () => {
  await fire(frame('a').querySelector('.pane-title')!, 'pointerdown', 0, 0)
  await fire(window, 'pointermove', 30, 30)
  await renderPage(null)
  expect([saved('a')?.x, saveState.mock.calls.length]).toEqual([40, 1])
})
