import { beforeEach, describe, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { isPaneRuntimeStale, usePaneRuntimeStore } from '#pages/model/pane-runtime'
import type { PtyExitEvent } from '#shared/programs/terminals'
import type { Pane } from '#shared/window/state'
import { rememberUnmountedExits } from './fan-out.ts'
import { dropFit, queueFit } from './fit-queue.ts'
import { freeSlot, GL_MAX, type GpuSlot, liveSlots, pickLineHeight } from './gpu-slots.ts'

const bridge = { ptyWatch: vi.fn(), ptyUnwatch: vi.fn() }
const main = fakeBridge(bridge)
const { onPaneExit, unwatchPane, watchPane } = await import('./fan-out.ts')

test('a window watches a pane as long as one view shows it', () => {
  watchPane('p')
  watchPane('p')
  unwatchPane('p')
  expect([bridge.ptyWatch.mock.calls, bridge.ptyUnwatch.mock.calls]).toEqual([[['p']], []])
  unwatchPane('p')
  unwatchPane('p')
  expect(bridge.ptyUnwatch.mock.calls).toEqual([['p']])
})

test('an exit reaches the view of its pane, or is remembered when there is none', () => {
  rememberUnmountedExits()
  const exited = vi.fn()
  const stop = onPaneExit('shown', exited)
  expect(main.listenerCount('onPtyExit')).toBe(1)
  const send = (event: PtyExitEvent) => main.emit('onPtyExit', event)
  send({ paneId: 'shown', exitCode: 1 })
  send({ paneId: 'hidden', exitCode: 2 })
  expect(exited).toHaveBeenCalledOnce()
  stop()
  stop()
  expect(usePaneRuntimeStore.getState().exited).toEqual({ hidden: { exitCode: 2 } })
  send({ paneId: 'shown', exitCode: 3 })
  expect(usePaneRuntimeStore.getState().exited).toEqual({ hidden: { exitCode: 2 }, shown: { exitCode: 3 } })
})

test('the runtime store tells nobody of changes that are none', () => {
  const { noteOptions, clearAsleep, clearExit, noteAsleep, noteLaunch } = usePaneRuntimeStore.getState()
  noteAsleep('p')
  const heard = vi.fn()
  const stop = usePaneRuntimeStore.subscribe(heard)
  noteOptions('nobody', { effort: 'high' })
  clearAsleep('nobody')
  clearExit('nobody')
  noteAsleep('p')
  expect(heard).not.toHaveBeenCalled()
  noteLaunch('p', { model: 'opus', permissionMode: undefined })
  noteOptions('p', { effort: 'high' })
  stop()
  const pane: Pane = { id: 'p', title: '', agent: 'claude', model: 'opus', effort: 'high', permissionMode: '' }
  const { runtime } = usePaneRuntimeStore.getState()
  expect(isPaneRuntimeStale(runtime.p, pane)).toBe(false)
  expect(isPaneRuntimeStale(runtime.p, { ...pane, accountId: 'a' })).toBe(true)
  expect(isPaneRuntimeStale(undefined, pane)).toBe(false)
})

test('a pane that fell asleep has not ended', () => {
  const { noteAsleep, noteExit } = usePaneRuntimeStore.getState()
  noteExit('restarted elsewhere', { exitCode: 1 })
  noteAsleep('restarted elsewhere')
  expect(usePaneRuntimeStore.getState().exited).not.toHaveProperty('restarted elsewhere')
})

test('fits run one by one, those on screen first', () => {
  vi.useFakeTimers()
  const done: string[] = []
  const hidden = () => void done.push('hidden')
  const shown = () => void done.push('shown')
  const gone = () => void done.push('gone')
  queueFit(gone)
  queueFit(hidden)
  queueFit(shown, () => true)
  queueFit(hidden)
  dropFit(gone)
  vi.advanceTimersByTime(0)
  expect(done).toEqual(['shown'])
  vi.advanceTimersByTime(16)
  vi.advanceTimersByTime(100)
  expect(done).toEqual(['shown', 'hidden'])
  vi.useRealTimers()
})

describe('GPU contexts', () => {
  beforeEach(() => liveSlots.clear())

  const slot = (visible: boolean, hiddenAt = 0) => {
    const one: GpuSlot = { visible, hiddenAt, release: vi.fn(() => void liveSlots.delete(one)) }
    liveSlots.add(one)
    return one
  }

  test('are taken from the terminal hidden longest, never from one on screen', () => {
    for (let count = 2; count < GL_MAX; count++) slot(true)
    const recent = slot(false, 20)
    const oldest = slot(false, 10)
    expect(freeSlot()).toBe(true)
    expect(oldest.release).toHaveBeenCalledOnce()
    expect(recent.release).not.toHaveBeenCalled()
    recent.visible = true
    slot(true)
    expect(freeSlot()).toBe(false)
  })

  test.each([
    ['dom', true, true, 1],
    ['canvas', true, undefined, 1.2],
    ['canvas', false, undefined, 1],
    ['webgl', false, false, 1],
    ['webgl', false, undefined, 1.2],
  ] as const)('line height of %s (canvas %s, GPU %s)', (renderer, canvas, gpu, height) => {
    expect(pickLineHeight(renderer, canvas, gpu)).toBe(height)
  })
})
