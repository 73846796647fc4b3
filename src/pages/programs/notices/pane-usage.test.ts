import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { initPaneUsage } from './pane-usage.ts'

const initial = useStore.getState()
const NOW = 1_000_000

const workWith = (...ids: string[]): Workspace[] => [
  {
    id: 'w',
    name: 'w',
    root: '/w',
    layout: null,
    createdAt: 1,
    updatedAt: 1,
    panes: ids.map((id) => ({ id, title: id, agent: 'claude' })),
  },
]

let stop: () => void
const marks = () => useStore.getState().paneUsedAt
const slots = () => useStore.getState().mainCanvasAutoSlots
let main: FakeBridge

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  main = fakeBridge({
    agentStatuses: async () => [
      { paneId: 'a', status: 'working', event: 'PreToolUse', ts: 500 },
      { paneId: 'b', status: 'idle', event: 'Heuristic', ts: 600 },
    ],
  })
  useStore.setState(initial, true)
  stop = initPaneUsage()
})
afterEach(() => {
  stop()
  vi.useRealTimers()
})

test('work and new panes leave marks, quiet output and a repeated status leave none', async () => {
  expect(marks()).toEqual({})
  useStore.setState({ loaded: true, workspaces: workWith('a', 'b') })
  await vi.advanceTimersByTimeAsync(0)
  expect(marks()).toEqual({ a: 500 })

  main.emit('onAgentStatus', { paneId: 'a', status: 'working', event: 'PostToolUse', ts: 90_000 })
  main.emit('onAgentStatus', { paneId: 'b', status: 'working', event: 'Heuristic', ts: 90_000 })
  expect(marks()).toEqual({ a: 500 })
  main.emit('onAgentStatus', { paneId: 'b', status: 'waiting', event: 'Notification', ts: 91_000 })
  useStore.setState({ workspaces: workWith('a', 'b', 'c') })
  expect(marks()).toEqual({ a: 500, b: 91_000, c: NOW })
})

test('the automatic canvas follows the marks', async () => {
  useStore.setState({
    loaded: true,
    workspaces: workWith('a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'),
    mainCanvasAuto: true,
    mainCanvasAutoCount: 4,
  })
  await vi.advanceTimersByTimeAsync(0)
  main.emit('onAgentStatus', { paneId: 'h', status: 'working', event: 'UserPromptSubmit', ts: 2000 })
  expect(slots()).toContain('h')
  useStore.setState({ mainCanvasAuto: false })
  expect(slots()).toEqual([])
})
